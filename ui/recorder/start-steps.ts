import { promiseWithTimeout } from '../../capture/recorder/recorder-open';

/** The waits of a start: each is logged, and none is longer than the start may take. */

export type StepLog = (event: string, fields: Record<string, unknown>) => void;

export type TimedStep<Value> = {
  name: string;
  work: Promise<Value>;
  /** In milliseconds since 1970. */
  deadline: number;
  /** For work on this computer that must not suffer from a slow device before it. */
  atLeastMs?: number;
  withTimeout?: typeof promiseWithTimeout;
  log: StepLog;
};

export async function runTimedStep<Value>({
  name,
  work,
  deadline,
  atLeastMs = 0,
  withTimeout = promiseWithTimeout,
  log,
}: TimedStep<Value>): Promise<Value> {
  log('step', { phase: 'start', kind: name });
  try {
    const value = await withTimeout(work, Math.max(atLeastMs, deadline - Date.now()), `${name} timed out`);
    log('step', { phase: 'finish', kind: name });
    return value;
  } catch (error) {
    const isLate = error instanceof Error && error.message.includes('timed out');
    log('step', { phase: isLate ? 'timeout' : 'error', kind: name });
    throw error;
  }
}

/** The same for what a take can do without. */
export async function runOptionalStep<Value>(step: TimedStep<Value>, fallback: Value) {
  try {
    return { value: await runTimedStep(step), dropped: false };
  } catch {
    return { value: fallback, dropped: true };
  }
}

const FIRST_FRAME_LIMIT_MS = 15_000;
const LONGEST_BETWEEN_LOOKS_MS = 250;

/** The next displayed frame, or a moment later: a window that nobody sees may get none. */
export function nextFrame(): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(done, LONGEST_BETWEEN_LOOKS_MS);
    const frame = requestAnimationFrame(done);
    function done() {
      clearTimeout(timer);
      cancelAnimationFrame(frame);
      resolve();
    }
  });
}

const NEW_PICTURE_LIMIT_MS = 250;

/** The next picture that was taken after a moment. A screen on which nothing changes may give none. */
export function pictureTakenAfter(momentMs: number, video: HTMLVideoElement): Promise<void> {
  return new Promise((resolve) => {
    setTimeout(resolve, NEW_PICTURE_LIMIT_MS);
    video.requestVideoFrameCallback(function look(now, { captureTime = now }) {
      if (captureTime > momentMs) resolve();
      else video.requestVideoFrameCallback(look);
    });
  });
}

export async function waitForVideoFrame(video: HTMLVideoElement, label: string, limitMs = FIRST_FRAME_LIMIT_MS) {
  const deadline = Date.now() + limitMs;
  const late = `${label} did not start. Check Screen Recording permission for Tavlo, then try again.`;
  await promiseWithTimeout(video.play(), limitMs, late);
  while (!video.videoWidth) {
    if (Date.now() > deadline) throw new Error(late);
    await nextFrame();
  }
}
