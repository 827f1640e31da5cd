/** Lines of the live captions that the transcription of the whole file has missed. */

import { proseToTimedSegments } from './format-transcript';
import { mergeWindows, segmentCoverageMs } from './merge-segments';
import { filterLiveTranscriptText } from './speech-filter';
import { spokenOverlapWithAny } from './spoken-text';
import type { TranscriptSegment } from './transcript-segment';

type Segments = readonly TranscriptSegment[];

/** Live lines begin before the words that the file pass still has. */
const TAIL_OVERLAP_MS = 500;

const wordCount = (text: string) => text.split(' ').filter(Boolean).length;

function withMissing(segments: Segments, lines: Segments, minWords: number): Segments {
  const texts = segments.map(({ text }) => text.toLowerCase());
  const transcript = texts.join('\n');
  const isSaidIn = spokenOverlapWithAny(texts);
  const missing = lines
    .map((line) => ({ ...line, text: filterLiveTranscriptText(line.text) }))
    .filter(({ text }) => wordCount(text) >= minWords)
    .filter(({ text }) => !transcript.includes(text.toLowerCase()) && !isSaidIn(text));
  return missing.length ? mergeWindows(segments, missing) : segments;
}

export function supplementBatchFromCommittedProse(segments: Segments, committedProse: string): Segments {
  return segments.length ? withMissing(segments, proseToTimedSegments(committedProse), 4) : segments;
}

/** For a file pass that ended before the live audio did, at the horizon. */
export function supplementBatchFromLiveTail(
  segments: Segments,
  liveProse: string,
  horizonMs: number,
  { tailMs = 1500, minWords = 2 } = {},
): Segments {
  const { lastEndMs } = segmentCoverageMs(segments);
  if (!segments.length || !horizonMs || lastEndMs >= horizonMs - tailMs) return segments;
  const tail = proseToTimedSegments(liveProse).filter(({ startMs }) => startMs >= lastEndMs - TAIL_OVERLAP_MS);
  return withMissing(segments, tail, minWords);
}
