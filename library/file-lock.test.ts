import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { withExclusiveLock, withLockForDeletion, withSharedLock } from './file-lock';

test('readers share a file, writers have it alone, and all are served in order', async () => {
  const events: string[] = [];
  const work = (name: string) => async () => {
    events.push(`${name} begins`);
    await wait(5);
    events.push(`${name} ends`);
  };
  await Promise.allSettled([
    withSharedLock('/library/a.mp4', work('reader 1')),
    withSharedLock('/library/a.mp4', work('reader 2')),
    withExclusiveLock('/library/x/../a.mp4', async () => {
      await work('writer')();
      throw new Error('a failure frees the file too');
    }),
    withSharedLock('/library/a.mp4', work('reader 3')),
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

test('tells readers to stop if the file is about to be deleted', async () => {
  const conversion = withSharedLock('/library/a.mp4', async (leaving) => {
    await once(leaving, 'abort');
    return 'stopped';
  });
  await wait(5);
  await withLockForDeletion('/library/a.mp4', async () => {});
  expect(await conversion).toBe('stopped');
  expect(await withSharedLock('/library/a.mp4', async (leaving) => leaving.aborted)).toBe(false);
});
