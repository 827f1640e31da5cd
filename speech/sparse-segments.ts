import { collapseLine } from './looped-speech';
import { speechMsIn } from './speech-windows';
import { spokenWordList } from './spoken-text';
import { segmentEndMs, segmentStartMs, type TranscriptSegment } from './transcript-segment';

/** Even very slow speakers don't take longer than this. A slower estimate means that words are missing. */
const MOST_MS_PER_CHARACTER = 120;
/** If the words of a segment explain less than this share of its speech, some are missing. */
const FULL_SHARE = 0.6;
/** Shorter gaps aren't worth transcribing again. */
const LEAST_LEFT_OUT_MS = 3000;

/** Leaves out words that the recogniser only repeats. */
const textOf = ({ text }: TranscriptSegment) => collapseLine(text);

export const countSpokenWords = (segments: readonly TranscriptSegment[]) =>
  segments.reduce((sum, segment) => sum + spokenWordList(textOf(segment)).length, 0);

/**
 * Returns the segments that have too little text for the speech in them. The recogniser sometimes reduces minutes to a
 * few words, or leaves out a sentence. The usual pace of the speakers is estimated from all segments.
 */
export function sparseSegments(
  segments: readonly TranscriptSegment[],
  speech: readonly number[],
): Set<TranscriptSegment> {
  const told = segments.map((segment) => {
    const soundMs = speechMsIn(speech, { startMs: segmentStartMs(segment), endMs: segmentEndMs(segment) });
    return { segment, soundMs, characters: Math.max(1, textOf(segment).length) };
  });
  const paces = told.map(({ soundMs, characters }) => soundMs / characters).sort((a, b) => a - b);
  const usualPace = Math.min(MOST_MS_PER_CHARACTER, paces[paces.length >> 1] ?? 0);
  const isSparse = ({ soundMs, characters }: (typeof told)[number]) => {
    const wordsMs = characters * usualPace;
    return wordsMs < FULL_SHARE * soundMs && soundMs - wordsMs >= LEAST_LEFT_OUT_MS;
  };
  return new Set(told.filter(isSparse).map(({ segment }) => segment));
}
