import { withTimeout } from '../../core/time-limit';
import type { TrackPictures } from './track-pictures';

/** How long a closed window may still appear in new frames, because the desktop was just drawing one. */
const DRAWN_ANEW_WITHIN_MS = 35;
/** How long to wait for a new frame. A screen on which nothing changes delivers none. */
const LIMIT_MS = 1000;
/**
 * How long to wait for the countdown to disappear. The user may have something similar in the middle of the screen all
 * the time.
 */
const SEEN_LIMIT_MS = 3000;

/** The red, green and blue in the middle of `.countdown`, and how much each may differ. */
const DARK = [38, 43, 77] as const;
const OFF = 14;
/**
 * The side of the square to check, as a fraction of the frame's width. It fits into the countdown's circle on the
 * widest screens, and is still wider than the line of a letter on small ones.
 */
const MIDDLE = 1 / 32;
/**
 * The part of the square that must have the countdown's colour. Next to the letters it is at least twice as much, in
 * all languages.
 */
const LEAST_DARK = 0.2;
/**
 * How much darker the lower half must be. The countdown gets darker towards the bottom, but editors and slides of the
 * same colour don't.
 */
const LEAST_FADED = 2;

type Pictures = Pick<TrackPictures, 'latest' | 'takenAfter'>;

/** Waits for the first frame without a window that has just been removed from the display. */
export const waitForRedrawnFrame = (display: Pictures) =>
  withTimeout(display.takenAfter(performance.now() + DRAWN_ANEW_WITHIN_MS), LIMIT_MS);

/**
 * Waits for the first frame without the countdown, which is being removed from the screen. No time of the recording is
 * lost, however long that takes: the first frame of a video also covers the time before it.
 */
export async function waitForFrameWithoutCountdown(display: Pictures, cleared: Promise<unknown>) {
  await cleared;
  const end = performance.now() + SEEN_LIMIT_MS;
  await waitForRedrawnFrame(display);
  // A busy desktop draws some time after it learns that a window has closed. Only the frames show when it did.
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

/** Returns the blue value of each pixel that has the countdown's colour. */
function bluesOfDark(pixels: Uint8Array): number[] {
  const blues: number[] = [];
  for (let at = 0; at < pixels.length; at += 4) {
    if (DARK.every((part, index) => Math.abs((pixels[at + index] ?? 0) - part) <= OFF)) blues.push(pixels[at + 2] ?? 0);
  }
  return blues;
}

const average = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
