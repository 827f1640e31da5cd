import { withTimeout } from '../../core/time-limit';
import type { TrackPictures } from './track-pictures';

/** A window that is gone can still be in the picture that a desktop is just drawing. */
const DRAWN_ANEW_WITHIN_MS = 35;
/** A screen on which nothing changes gives no new picture. */
const LIMIT_MS = 1000;

/**
 * Settles with the first picture of a display without the countdown, which is just being taken off the screen. However
 * long that takes on a busy computer, no time is lost: the first picture of a film stands for what was before it.
 */
export async function clearPicture(display: Pick<TrackPictures, 'takenAfter'>, cleared: Promise<unknown>) {
  await cleared;
  await withTimeout(display.takenAfter(performance.now() + DRAWN_ANEW_WITHIN_MS), LIMIT_MS);
}
