import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { withFileAlone, withFileShared } from './file-lock';

test('readers share a file, writers have it alone, and nobody overtakes', async () => {
  const events: string[] = [];
  const work = (name: string) => async () => {
    events.push(`${name} begins`);
    await wait(5);
    events.push(`${name} ends`);
  };
  await Promise.allSettled([
    withFileShared('/library/a.mp4', work('reader 1')),
    withFileShared('/library/a.mp4', work('reader 2')),
    withFileAlone('/library/x/../a.mp4', async () => {
      await work('writer')();
      throw new Error('a failure frees the file too');
    }),
    withFileShared('/library/a.mp4', work('reader 3')),
  ]);
  expect(events).toEqual([
    'reader 1 begins',
    'reader 2 begins',
    'reader 1 ends',
    'reader 2 ends',
    'writer begins',
    'writer ends',
    'reader 3 begins',
    'reader 3 ends',
  ]);
});
