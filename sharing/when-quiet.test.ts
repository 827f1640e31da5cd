import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { createLostAtEnd } from '../core/lost-at-end';
import { createSharesUnderWay } from './shares-under-way';
import { whenQuiet } from './when-quiet';

test('it is quiet only when nothing is left, though one thing begins while the other ends', async () => {
  const [recordings, shares] = [createSharesUnderWay(createLostAtEnd()), createSharesUnderWay(createLostAtEnd())];
  const begin = (where: typeof shares) => {
    let end = () => {};
    const work = new Promise<void>((resolve) => {
      end = resolve;
    });
    void where.run(() => work);
    return end;
  };
  const quiet = vi.fn();
  const endShare = begin(shares);
  const waiting = whenQuiet([recordings.whenOver, shares.whenOver]).then(quiet);
  await nextTurn();
  const endRecording = begin(recordings);
  endShare();
  for (let turn = 0; turn < 5; turn += 1) await nextTurn();
  expect(quiet).not.toHaveBeenCalled();
  endRecording();
  await waiting;
});
