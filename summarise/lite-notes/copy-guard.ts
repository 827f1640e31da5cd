/** Tells notes from lines that the model has copied out of the transcript. */

import { normalisedWords, setSimilarity } from '../text-similarity';
import { spokenLines } from './clean-transcript';
import type { LightNotes } from './light-notes';

type TranscriptLine = { words: readonly string[]; distinct: ReadonlySet<string> };

/** Reads the lines once, for comparing many notes with them. */
export const transcriptLines = (transcript: string): TranscriptLine[] =>
  spokenLines(transcript).map(({ text }) => {
    const words = normalisedWords(text);
    return { words, distinct: new Set(words) };
  });

export const isStrict = (environment: Record<string, string | undefined> = process.env) =>
  environment.TAVLO_LITE_COPY_GUARD?.trim().toLowerCase() === 'strict';

type Thresholds = { inARow: number; shared: number };

/** Short notes can hardly avoid the words that were said. */
function thresholdsFor(words: number, strict: boolean): Thresholds | null {
  if (strict) return words <= 12 ? { inARow: 0.88, shared: 0.82 } : { inARow: 0.7, shared: 0.6 };
  if (words < 8) return null;
  return words < 16 ? { inARow: 0.97, shared: 0.95 } : { inARow: 0.9, shared: 0.85 };
}

/** How many words of the fragment, from its first on, stand one after another in the line. */
function longestRun(fragment: readonly string[], line: readonly string[]): number {
  let longest = 0;
  for (let start = line.indexOf(fragment[0] ?? ''); start >= 0; start = line.indexOf(fragment[0] ?? '', start + 1)) {
    let run = 1;
    while (run < fragment.length && fragment[run] === line[start + run]) run += 1;
    longest = Math.max(longest, run);
  }
  return longest;
}

export function copiesTranscriptLine(fragment: string, lines: readonly TranscriptLine[], strict = isStrict()): boolean {
  const words = normalisedWords(fragment);
  const thresholds = thresholdsFor(words.length, strict);
  if (!thresholds || words.length === 0) return false;
  const distinct = new Set(words);
  return lines.some(
    (line) =>
      longestRun(words, line.words) / words.length >= thresholds.inARow ||
      setSimilarity(distinct, line.distinct) >= thresholds.shared,
  );
}

/** The summary and the questions stay: the one is written anew, the others may sound like what was asked. */
export function dropCopiedItems(notes: LightNotes, transcript: string): LightNotes {
  const lines = transcriptLines(transcript);
  const isOwn = (text: string) => !copiesTranscriptLine(text, lines);
  return {
    ...notes,
    decisions: notes.decisions.filter(isOwn),
    highlights: notes.highlights.filter(isOwn),
    actions: notes.actions.filter(({ what }) => isOwn(what)),
  };
}
