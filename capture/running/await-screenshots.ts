import { withTimeout } from '../../core/time-limit';
import type { CaptureSession } from './running-capture';

const SCREENSHOTS_LIMIT_MS = 8_000;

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
