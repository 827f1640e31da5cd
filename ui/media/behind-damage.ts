const FIRST_SKIP_S = 2;
/** Each try goes further than the one before, so that a long damaged place takes few of them. */
const GROWTH = 1.2;

/**
 * A browser plays a film up to a damaged place, and then not at all any more. To be asked when it fails: opens the film
 * anew and answers where it goes on, which is at its beginning when the rest is gone. Where nothing helps, there is no
 * answer. `tell` is called once.
 */
export function createDamagePass(tell: () => void) {
  let last = { from: 0, to: Number.NaN, by: 0 };
  let hasTold = false;
  return (media: HTMLMediaElement): number | null => {
    const { error, currentTime, duration } = media;
    if (error?.code !== MediaError.MEDIA_ERR_DECODE) return null;
    // The try before has played nothing.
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
