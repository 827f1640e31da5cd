import { setTimeout as wait } from 'node:timers/promises';
import type { CaptureSession } from './running-capture';

const SCREENSHOTS_LIMIT_MS = 8_000;

/** Waits for a promise, but only so long; then it answers nothing. A limit of 0 is none. */
export async function withTimeout<Value>(promise: Promise<Value>, limitMs: unknown): Promise<Value | undefined> {
  const limit = Math.max(0, Number(limitMs) || 0);
  if (limit === 0) return promise;
  const over = new AbortController();
  const timeUp = wait(limit, undefined, { signal: over.signal }).catch(() => undefined);
  try {
    return await Promise.race([promise, timeUp]);
  } finally {
    over.abort();
  }
}

/** Waits for a session's screenshots. One that hangs holds up the end of a capture only once, and is not stored. */
export async function awaitSessionQueue(
  session: CaptureSession | undefined,
  { timeoutMs = SCREENSHOTS_LIMIT_MS, log = console.warn } = {},
): Promise<void> {
  const { queue } = session ?? {};
  if (!session || !queue || (session.shotsAbandoned && session.abandonedQueue === queue)) return;
  const done = queue.then(
    () => true,
    () => true,
  );
  if (await withTimeout(done, timeoutMs)) return;
  session.shotsAbandoned = true;
  session.abandonedQueue = queue;
  log('Meeting screenshot capture did not finish; continuing without it.');
}
