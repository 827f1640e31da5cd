import type { Unsubscribe } from '../../platform';

/** After such a pause, the user has probably forgotten to resume. During a long break, there are few reminders. */
const REMINDS_AFTER_MINUTES = [5, 15, 30, 60];

/** Reminds the user of a long pause, because nothing is recorded meanwhile. */
export function watchLongPause(isPaused: () => boolean, remind: () => void): Unsubscribe {
  let minutes = 0;
  const timer = setInterval(() => {
    minutes = isPaused() ? minutes + 1 : 0;
    if (REMINDS_AFTER_MINUTES.includes(minutes)) remind();
  }, 60_000).unref();
  return () => clearInterval(timer);
}
