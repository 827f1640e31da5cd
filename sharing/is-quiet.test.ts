import { expect, test } from 'vitest';
import { createLostAtEnd } from '../core/lost-at-end';
import { isQuiet } from './is-quiet';
import { createSharesUnderWay } from './shares-under-way';

test('it is quiet when nothing is under way anywhere', async () => {
  const [recordings, shares] = [createSharesUnderWay(createLostAtEnd()), createSharesUnderWay(createLostAtEnd())];
  const isQuietNow = () => isQuiet([recordings.whenOver, shares.whenOver]);
  expect(await isQuietNow()).toBe(true);
  let end = () => {};
  const sharing = shares.run(() => new Promise<void>((resolve) => (end = resolve)));
  expect(await isQuietNow()).toBe(false);
  end();
  await sharing;
  expect(await isQuietNow()).toBe(true);
});
