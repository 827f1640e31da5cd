import { userError } from './user-error';

/**
 * Waiting at most so long. The work itself runs on, so whoever gives up must take care of a result that still arrives:
 * stop its tracks, close its session.
 */
async function atMost<Value, Late>(work: Promise<Value>, limitMs: number, whenLate: () => Late): Promise<Value | Late> {
  // Timers know no such number, and run out at once.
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

/** Gives up with an error of the code `TIMEOUT`. */
export const promiseWithTimeout = <Value>(work: Promise<Value>, limitMs: number, message: string): Promise<Value> =>
  atMost(work, limitMs, () => {
    throw userError('TIMEOUT', message);
  });

/** Gives up without a word, and answers nothing. A limit of 0 is none. */
export const withTimeout = async <Value>(work: Promise<Value>, limitMs: number): Promise<Value | undefined> =>
  limitMs > 0 ? atMost(work, limitMs, () => undefined) : work;

/** Waits only while somebody wants the result, and then fails for the reason that the signal gives. */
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
