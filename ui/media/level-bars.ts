/** Converts sound to a few bars between 0 and 1, for recorder bars and players. */

const WIDEST_BAR_PX = 8;
/** Speech lies in the lowest part of the spectrum. */
const USED_SPECTRUM = 0.22;
const QUIETEST_SHOWN = 0.28;
const BOOST = 1.35;

type LevelBar = { x: number; width: number };

/** Returns the position and width of each bar in a drawing of the given width. */
export function levelBarLayout(width: number, count = 8): LevelBar[] {
  if (count <= 0 || width <= 0) return [];
  const slot = width / count;
  const bar = Math.min(slot, Math.max(1, Math.min(0.46 * slot, WIDEST_BAR_PX)));
  return Array.from({ length: count }, (_, i) => ({ x: slot * i + (slot - bar) / 2, width: bar }));
}

/** Converts an analyser's byte frequency values to bars. */
export function binsToBars(bins: ArrayLike<number> | null | undefined, count = 8): number[] {
  const silence = Array.from({ length: Math.max(0, count) }, () => 0);
  if (!bins?.length || count <= 0) return silence;
  const span = Math.max(count, Math.floor(bins.length * USED_SPECTRUM));
  const levels = silence.map((_, i) => {
    const from = Math.floor((i * span) / count);
    const to = Math.min(span, Math.max(from + 1, Math.floor(((i + 1) * span) / count)));
    let peak = 0;
    for (let bin = from; bin < to; bin += 1) peak = Math.max(peak, bins[bin] ?? 0);
    return Math.min(1, (peak / 255) ** 0.55);
  });
  if (Math.max(...levels) < QUIETEST_SHOWN) return silence;
  return levels.map((level) => Math.min(1, level * BOOST));
}
