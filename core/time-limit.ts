import { userError } from './user-error';

/**
 * Waits for work no longer than the limit. The work itself continues, so the caller has to clean up a result that comes
 * too late, for example stop its media tracks or close its session.
 */
async function atMost<Value, Late>(work: Promise<Value>, limitMs: number, whenLate: () => Late): Promise<Value | Late> {
  // A timer with an infinite delay would fire at once.
  if (limitMs === Number.POSITIVE_INFINITY) return work;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<void>((resolve) => {
    timer = setTimeout(() => resolve(), limitMs);
  });
  try {
    return await Promise.race([work, late.then(whenLate)]);
  } finally {
    clearTimeout(timer);
  }
}

/** Rejects with the code `TIMEOUT` when the time is up. */
export const promiseWithTimeout = <Value>(work: Promise<Value>, limitMs: number, message: string): Promise<Value> =>
  atMost(work, limitMs, () => {
    throw userError('TIMEOUT', message);
  });

/** Resolves to `undefined` when the time is up. A limit of 0 means no limit. */
export const withTimeout = async <Value>(work: Promise<Value>, limitMs: number): Promise<Value | undefined> =>
  limitMs > 0 ? atMost(work, limitMs, () => undefined) : work;

/** Waits for work until the signal is aborted, and then rejects with the signal's reason. */
export async function untilAborted<Value>(work: Promise<Value>, signal: AbortSignal | undefined): Promise<Value> {
  if (!signal) return work;
  let giveUp = () => {};
  const aborted = new Promise<never>((_, reject) => {
    giveUp = () => reject(signal.reason);
  });
  signal.addEventListener('abort', giveUp);
  if (signal.aborted) giveUp();
  try {
    return await Promise.race([aborted, work]);
  } finally {
    signal.removeEventListener('abort', giveUp);
  }
}
