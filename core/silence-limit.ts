import { untilAborted } from './time-limit';
import { userError } from './user-error';

/** What the code that waits for a long task gives to it. */
export type LongWork = {
  /** Aborted when nobody waits for the task any more. */
  signal: AbortSignal;
  /** Restarts the time limit. The task is only given up when it hasn't called this for a while. */
  resetTimeLimit: () => void;
};

type Limits = {
  silenceMs: number;
  /** What the user is told when the task is given up. */
  message: string;
  /** Time during a recording doesn't count: on a small computer, the text model is unloaded until it ends. */
  isRecording: () => boolean;
  /** Aborted when nobody wants the result any more. */
  signal: AbortSignal;
};

/** Waits for a task until it shows no progress for too long or nobody wants its result, and then aborts it. */
export async function withSilenceLimit<Result>(
  { silenceMs, message, isRecording, signal }: Limits,
  work: (longWork: LongWork) => Promise<Result>,
): Promise<Result> {
  const silence = new AbortController();
  const ending = AbortSignal.any([signal, silence.signal]);
  let timer: NodeJS.Timeout | undefined;
  let hasEnded = false;
  function resetTimeLimit() {
    clearTimeout(timer);
    if (!hasEnded) timer = setTimeout(isOver, silenceMs);
  }
  function isOver() {
    if (isRecording()) resetTimeLimit();
    else silence.abort(userError('JOB_TIMEOUT', message));
  }
  resetTimeLimit();
  try {
    return await untilAborted(work({ signal: ending, resetTimeLimit }), ending);
  } finally {
    hasEnded = true;
    clearTimeout(timer);
  }
}
