import { resolve } from 'node:path';

type Lock = {
  lastAlone: Promise<unknown>;
  lastShared: Promise<unknown>;
  holders: number;
  /** Tells the readers of now that the file is to go. */
  leaving: AbortController;
};

const locks = new Map<string, Lock>();

/**
 * For work that replaces, moves, deletes or encrypts a media file: nothing else that asks holds the file meanwhile.
 * Everybody is served in the order of asking. Never ask for a lock inside the work of another one: the two could wait
 * for each other for ever.
 */
export function withFileAlone<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
  return hold(path, (lock) => {
    const before = Promise.all([lock.lastAlone, lock.lastShared]);
    const done = before.then(work);
    lock.lastAlone = done.catch(() => {});
    lock.lastShared = lock.lastAlone;
    return done;
  });
}

/** The same for a file that is to be deleted: a conversion that has only begun would hold it for many minutes. */
export function withFileLeaving<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
  const lock = locks.get(resolve(path));
  lock?.leaving.abort();
  if (lock) lock.leaving = new AbortController();
  return withFileAlone(path, work);
}

/**
 * For work that reads a media file at length: others may read it too, but nobody changes it meanwhile. The signal says
 * that the file is about to be deleted, so that there is no use in going on.
 */
export function withFileShared<Result>(path: string, work: (leaving: AbortSignal) => Promise<Result>): Promise<Result> {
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
