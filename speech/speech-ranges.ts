/** A range with speech, in milliseconds from the start of the recording. */
export type SpeechRange = { startMs: number; endMs: number };

/** Sorts ranges and joins those that overlap or are at most `gapMs` apart. */
export function mergeRanges(ranges: readonly SpeechRange[], gapMs = 250): SpeechRange[] {
  const merged: SpeechRange[] = [];
  const usable = ranges
    .map(({ startMs, endMs }) => ({ startMs: Number(startMs) || 0, endMs: Number(endMs) || 0 }))
    .filter(({ startMs, endMs }) => endMs > startMs)
    .sort((a, b) => a.startMs - b.startMs);
  for (const range of usable) {
    const last = merged.at(-1);
    if (last && range.startMs <= last.endMs + gapMs) last.endMs = Math.max(last.endMs, range.endMs);
    else merged.push(range);
  }
  return merged;
}
