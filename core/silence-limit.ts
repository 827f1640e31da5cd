import { userError } from './user-error';

/**
 * `exceeded` fails when nothing has begun the time anew for so long. The time of a recording doesn't count: on a small
 * machine it takes the model away until it is over.
 */
export function createSilenceLimit(limitMs: number, message: string, isRecording: () => boolean) {
  let fail = (_error: Error) => {};
  const exceeded = new Promise<never>((_resolve, reject) => {
    fail = reject;
  });
  let timer: NodeJS.Timeout | undefined;
  let hasEnded = false;
  const limit = {
    exceeded,
    beginAnew() {
      clearTimeout(timer);
      if (!hasEnded) timer = setTimeout(isOver, limitMs);
    },
    end() {
      hasEnded = true;
      clearTimeout(timer);
    },
  };
  function isOver() {
    if (isRecording()) limit.beginAnew();
    else fail(userError('JOB_TIMEOUT', message));
  }
  limit.beginAnew();
  return limit;
}
