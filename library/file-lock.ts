import { resolve } from 'node:path';

type Lock = {
  lastAlone: Promise<unknown>;
  lastShared: Promise<unknown>;
  holders: number;
  /** Aborted to tell the current readers that the file is about to be deleted. */
  leaving: AbortController;
};

const locks = new Map<string, Lock>();

/**
 * Runs work that replaces, moves, deletes or encrypts a media file, while nothing else uses the file. Requests are
 * served in order. Never ask for a lock while holding another one: the two could wait for each other forever.
 */
export function withExclusiveLock<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
  return hold(path, (lock) => {
    const before = Promise.all([lock.lastAlone, lock.lastShared]);
    const done = before.then(work);
    lock.lastAlone = done.catch(() => {});
    lock.lastShared = lock.lastAlone;
    return done;
  });
}

/**
 * Like `withExclusiveLock`, for a file that is about to be deleted. Tells current readers to stop, because a conversion
 * that has just begun could hold the file for many minutes.
 */
export function withLockForDeletion<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
  const lock = locks.get(resolve(path));
  lock?.leaving.abort();
  if (lock) lock.leaving = new AbortController();
  return withExclusiveLock(path, work);
}

/**
 * Runs work that reads a media file for a long time. Others may read it too, but nothing changes it meanwhile. The
 * signal is aborted when the file is about to be deleted, so that the work can stop.
 */
export function withSharedLock<Result>(path: string, work: (leaving: AbortSignal) => Promise<Result>): Promise<Result> {
  return hold(path, (lock) => {
    const { signal } = lock.leaving;
    const done = lock.lastAlone.then(() => work(signal));
    lock.lastShared = Promise.all([lock.lastShared, done.catch(() => {})]);
    return done;
  });
}

function hold<Result>(path: string, start: (lock: Lock) => Promise<Result>): Promise<Result> {
  const key = resolve(path);
  const lock = locks.get(key) ?? {
    lastAlone: Promise.resolve(),
    lastShared: Promise.resolve(),
    holders: 0,
    leaving: new AbortController(),
  };
  locks.set(key, lock);
  lock.holders += 1;
  return start(lock).finally(() => {
    lock.holders -= 1;
    if (lock.holders === 0) locks.delete(key);
  });
}
