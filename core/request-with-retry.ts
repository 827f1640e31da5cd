import { setTimeout as wait } from 'node:timers/promises';

const LONGEST_PAUSE_SECONDS = 60;
/** Microsoft may ask for a pause of five minutes, which is short compared with an upload of an hour. */
const LONGEST_WITH_FILES_SECONDS = 15 * 60;
const MOST_PAUSES = 5;
/** The service has received too many requests, or is temporarily unavailable. */
const ASK_LATER = [429, 503];

type Answered = Pick<Response, 'status'> & { headers: Pick<Headers, 'get'>; body?: Response['body'] };

type Patience = {
  signal?: AbortSignal;
  /** Each answer must come within this time. */
  limitMs?: number;
  /** The request can safely be repeated, so it is retried even if the service doesn't say how long to wait. */
  repeatable?: boolean;
  /** The request uploads a file. The user is waiting for that anyway, so longer pauses are fine. */
  withFile?: boolean;
};

/** Repeats a request after the pause that a busy service asks for. It hasn't acted on the refused request. */
export async function requestWithRetry<Answer extends Answered>(
  ask: (signal: AbortSignal) => Promise<Answer>,
  { signal, limitMs, repeatable = false, withFile = false }: Patience,
): Promise<Answer> {
  const longest = withFile ? LONGEST_WITH_FILES_SECONDS : LONGEST_PAUSE_SECONDS;
  for (let pauses = 0; ; pauses += 1) {
    const ends = [signal, limitMs ? AbortSignal.timeout(limitMs) : undefined];
    const answer = await ask(AbortSignal.any(ends.filter((end) => end !== undefined)));
    const wanted = Number(answer.headers.get('retry-after') ?? Number.NaN);
    const pause = repeatable && Number.isNaN(wanted) ? 2 ** pauses : wanted;
    if (!ASK_LATER.includes(answer.status) || !(pause <= longest) || pauses === MOST_PAUSES) return answer;
    await answer.body?.cancel();
    await wait(pause * 1000, undefined, { signal }).catch(() => signal?.throwIfAborted());
  }
}
