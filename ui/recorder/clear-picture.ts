import { withTimeout } from '../../core/time-limit';
import type { TrackPictures } from './track-pictures';

/** A window that is gone can still be in the picture that a desktop is just drawing. */
const DRAWN_ANEW_WITHIN_MS = 35;
/** A screen on which nothing changes gives no new picture. */
const LIMIT_MS = 1000;
/** Somebody may have something like the countdown in the middle of the screen all the time. */
const SEEN_LIMIT_MS = 3000;

/** Red, green and blue in the middle of `.countdown`, and how far off they may be. */
const DARK = [38, 43, 77] as const;
const OFF = 14;
/** Of a picture's width: inside the circle on the widest screens, and on small ones still more than a letter's line. */
const MIDDLE = 1 / 32;
/** Next to the letters there is twice as much at least, in all languages. */
const LEAST_DARK = 0.2;
/** The countdown gets darker downwards. Editors and slides of that colour have the same everywhere. */
const LEAST_FADED = 2;

type Pictures = Pick<TrackPictures, 'latest' | 'takenAfter'>;

/** Settles with the first picture of a display without a window that has just been taken off it. */
export const nextPicture = (display: Pictures) =>
  withTimeout(display.takenAfter(performance.now() + DRAWN_ANEW_WITHIN_MS), LIMIT_MS);

/**
 * Settles with the first picture of a display without the countdown, which is just being taken off the screen. However
 * long that takes on a busy computer, no time is lost: the first picture of a film stands for what was before it.
 */
export async function clearPicture(display: Pictures, cleared: Promise<unknown>) {
  await cleared;
  const end = performance.now() + SEEN_LIMIT_MS;
  await nextPicture(display);
  // A busy desktop draws later than it hears of a window's end, and only its pictures tell when that was.
  for (let shown = display.latest(); shown && (await hasCountdown(shown.frame)); shown = display.latest()) {
    const leftMs = end - performance.now();
    if (leftMs <= 0) return;
    await withTimeout(display.takenAfter(shown.takenAt), leftMs);
  }
}

/** The frame may be closed as soon as this has been called. */
async function hasCountdown(frame: VideoFrame): Promise<boolean> {
  const { x = 0, y = 0, width = 0, height = 0 } = frame.visibleRect ?? {};
  // Colours are stored for two by two pixels.
  const even = (value: number) => 2 * Math.round(value / 2);
  const side = even(width * MIDDLE);
  const rect = { x: even(x + (width - side) / 2), y: even(y + (height - side) / 2), width: side, height: side };
  const pixels = new Uint8Array(4 * side * side);
  try {
    await frame.copyTo(pixels, { rect, format: 'RGBA' } as VideoFrameCopyToOptions);
  } catch {
    return false;
  }
  const half = pixels.length / 2;
  const [upper, lower] = [bluesOfDark(pixels.subarray(0, half)), bluesOfDark(pixels.subarray(half))];
  const isDark = upper.length + lower.length > LEAST_DARK * side * side;
  return isDark && average(upper) - average(lower) > LEAST_FADED;
}

/** How blue each pixel is that has the countdown's colour. */
function bluesOfDark(pixels: Uint8Array): number[] {
  const blues: number[] = [];
  for (let at = 0; at < pixels.length; at += 4) {
    if (DARK.every((part, index) => Math.abs((pixels[at + index] ?? 0) - part) <= OFF)) blues.push(pixels[at + 2] ?? 0);
  }
  return blues;
}

const average = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
