const FIRST_SKIP_S = 2;
/** Each attempt skips further than the previous one, so that even a long damaged part takes only a few. */
const GROWTH = 1.2;

/**
 * Skips the damaged parts of a video, at which a browser would stop for good. Call the returned function when playback
 * fails: it reloads the file and returns the time at which to continue, which is 0 if all the rest is damaged. It
 * returns null if nothing helps. `tell` is called once, when the first part is skipped.
 */
export function createDamageSkipper(tell: () => void) {
  let last = { from: 0, to: Number.NaN, by: 0 };
  let hasTold = false;
  return (media: HTMLMediaElement): number | null => {
    const { error, currentTime, duration } = media;
    if (error?.code !== MediaError.MEDIA_ERR_DECODE) return null;
    // Nothing has been played since the previous attempt.
    const isSame = Math.abs(currentTime - last.to) < 1;
    const by = isSame ? last.by * GROWTH : FIRST_SKIP_S;
    last = { from: isSame ? last.from : currentTime, to: currentTime + by, by };
    const isGone = !(last.to < duration);
    if (isGone && last.from < FIRST_SKIP_S) return null;
    if (!hasTold) tell();
    hasTold = true;
    media.load();
    return isGone ? 0 : last.to;
  };
}
