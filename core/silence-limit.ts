import { untilAborted } from './time-limit';
import { userError } from './user-error';

/** What long work hears and tells while somebody waits for it. */
export type LongWork = {
  /** Aborted as soon as nobody waits any more. */
  signal: AbortSignal;
  /** Gives the work its time anew: only what has fallen silent is given up. */
  stillAtWork: () => void;
};

type Limits = {
  silenceMs: number;
  /** Why it was given up. */
  message: string;
  /** That time doesn't count: on a small machine a recording takes the model away until it is over. */
  isRecording: () => boolean;
  /** Aborted when nobody wants the result any more. */
  signal: AbortSignal;
};

/** Waits for work until it falls silent or is no longer wanted, and then has it end as well. */
export async function withSilenceLimit<Result>(
  { silenceMs, message, isRecording, signal }: Limits,
  work: (longWork: LongWork) => Promise<Result>,
): Promise<Result> {
  const silence = new AbortController();
  const ending = AbortSignal.any([signal, silence.signal]);
  let timer: NodeJS.Timeout | undefined;
  let hasEnded = false;
  function stillAtWork() {
    clearTimeout(timer);
    if (!hasEnded) timer = setTimeout(isOver, silenceMs);
  }
  function isOver() {
    if (isRecording()) stillAtWork();
    else silence.abort(userError('JOB_TIMEOUT', message));
  }
  stillAtWork();
  try {
    return await untilAborted(work({ signal: ending, stillAtWork }), ending);
  } finally {
    hasEnded = true;
    clearTimeout(timer);
  }
}
