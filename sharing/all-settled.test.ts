import { expect, test } from 'vitest';
import { createQuitBlockers } from '../core/quit-blockers';
import { areAllSettled } from './all-settled';
import { createSharesUnderWay } from './shares-under-way';

test('it is quiet when nothing is under way anywhere', async () => {
  const [recordings, shares] = [createSharesUnderWay(createQuitBlockers()), createSharesUnderWay(createQuitBlockers())];
  const isQuietNow = () => areAllSettled([recordings.whenOver, shares.whenOver]);
  expect(await isQuietNow()).toBe(true);
  let end = () => {};
  const sharing = shares.run('demo', () => new Promise<void>((resolve) => (end = resolve)));
  expect(await isQuietNow()).toBe(false);
  end();
  await sharing;
  expect(await isQuietNow()).toBe(true);
});
