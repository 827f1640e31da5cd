import type { TranscriptSegment } from '../speech/transcript-segment';

export type Said = { startMs: number; endMs: number; text: string };

/** What full-sized speech models do, but the small model for tests doesn't. */
export type ModelHabits = {
  /** Each segment lasts until the next one begins, even if there is a pause between them. */
  edgeToEdge?: boolean;
  /** Segments are cut between two words after this many characters. The speech server uses 60. */
  longest?: number;
  /** Between these times, the model repeats the last sentence again and again. */
  loop?: [fromMs: number, untilMs: number];
  /** What the model writes when nothing is said for more than two seconds, like "♪♪" or "Thank you.". */
  inSilence?: string;
  /** Segments begin and end this much too early and too late by turns. */
  offMs?: number;
};

const LONG_SILENCE_MS = 2000;

/** Returns what such a model would transcribe from a recording with these sentences. */
export function heardByFullSizedModel(
  said: readonly Said[],
  durationMs: number,
  { edgeToEdge, longest = Number.POSITIVE_INFINITY, loop, inSilence, offMs = 0 }: ModelHabits,
): (TranscriptSegment & { endMs: number })[] {
  let segments = said.map(({ startMs, endMs, text }) => ({ startMs, endMs, text }));
  if (loop) {
    const [fromMs, untilMs] = loop;
    const stuck = segments.findLast(({ startMs }) => startMs < fromMs)?.text ?? '';
    segments = segments.map((segment) =>
      segment.startMs >= fromMs && segment.startMs < untilMs ? { ...segment, text: stuck } : segment,
    );
  }
  segments = segments.flatMap((segment) => cutAfter(longest, segment));
  if (inSilence) {
    const bounds = [0, ...segments.map(({ endMs }) => endMs)];
    const starts = [...segments.map(({ startMs }) => startMs), durationMs];
    const silences = bounds.map((startMs, i) => ({ startMs, endMs: starts[i] ?? startMs, text: inSilence }));
    segments.push(...silences.filter(({ startMs, endMs }) => endMs - startMs > LONG_SILENCE_MS));
    segments.sort((a, b) => a.startMs - b.startMs);
  }
  const off = (i: number) => (i % 2 ? offMs : -offMs);
  const shifted = segments.map((segment, i) => ({
    ...segment,
    startMs: Math.max(0, segment.startMs + off(i)),
    endMs: Math.min(durationMs, segment.endMs + off(i + 1)),
  }));
  if (!edgeToEdge) return shifted;
  return shifted.map((segment, i) => ({ ...segment, endMs: shifted[i + 1]?.startMs ?? durationMs }));
}

/** Splits a segment into pieces. Each gets its share of the time. */
function cutAfter(longest: number, { startMs, endMs, text }: Said): Said[] {
  const pieces: string[] = [];
  for (const word of text.split(' ')) {
    const last = pieces.at(-1);
    if (last !== undefined && last.length + 1 + word.length <= longest) pieces[pieces.length - 1] = `${last} ${word}`;
    else pieces.push(word);
  }
  const msPerCharacter = (endMs - startMs) / Math.max(1, pieces.join('').length);
  let at = startMs;
  return pieces.map((piece) => {
    const from = at;
    at += piece.length * msPerCharacter;
    return { startMs: Math.round(from), endMs: Math.round(at), text: piece };
  });
}
