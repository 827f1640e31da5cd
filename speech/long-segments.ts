import type { SpeechRange } from './speech-ranges';
import { spokenWordList, trimNeighborWordOverlap } from './spoken-text';
import { segmentEndMs, segmentStartMs, type TranscriptSegment } from './transcript-segment';

const SHORTEST_SLICE_MS = 350;
const LONGEST_CUE_MS = 11_000;
const SLICE_STEP_MS = 10_300;
const SLICE_MARGIN_MS = LONGEST_CUE_MS - SLICE_STEP_MS;

/** A segment too long to be trusted, in overlapping slices; none for all others. */
export function longSegmentSliceRanges(segment: TranscriptSegment): SpeechRange[] {
  const [startMs, endMs] = [segmentStartMs(segment), segmentEndMs(segment)];
  if (endMs - startMs <= LONGEST_CUE_MS) return [];
  const slices: SpeechRange[] = [];
  for (let cursor = startMs; cursor < endMs; cursor += SLICE_STEP_MS) {
    slices.push({
      startMs: Math.max(startMs, cursor - SLICE_MARGIN_MS),
      endMs: Math.min(endMs, cursor + LONGEST_CUE_MS + SLICE_MARGIN_MS),
    });
  }
  return slices;
}

type Hear = (range: SpeechRange) => Promise<readonly TranscriptSegment[]>;

const middleMs = (segment: TranscriptSegment) => (segmentStartMs(segment) + segmentEndMs(segment)) / 2;

/** What the slices of a long segment say in its place. It stays when it is short, or they say too little. */
export async function hearInSlices(segment: TranscriptSegment, hear: Hear): Promise<readonly TranscriptSegment[]> {
  const slices = longSegmentSliceRanges(segment);
  if (!slices.length) return [segment];
  const kept: TranscriptSegment[] = [];
  for (const [i, slice] of slices.entries()) {
    // Neighbours share some audio; each speaks for its half of it.
    const [previous, next] = [slices[i - 1], slices[i + 1]];
    const fromMs = previous ? (previous.endMs + slice.startMs) / 2 : Number.NEGATIVE_INFINITY;
    const untilMs = next ? (slice.endMs + next.startMs) / 2 : Number.POSITIVE_INFINITY;
    if (slice.endMs - slice.startMs < SHORTEST_SLICE_MS) continue;
    for (const heard of await hear(slice)) {
      const text = withoutRepeatedStart(kept.at(-1), heard);
      if (text && middleMs(heard) >= fromMs && middleMs(heard) < untilMs) kept.push({ ...heard, text });
    }
  }
  const words = kept.reduce((sum, { text }) => sum + spokenWordList(text).length, 0);
  return words >= spokenWordList(segment.text).length / 2 ? kept : [segment];
}

function withoutRepeatedStart(last: TranscriptSegment | undefined, next: TranscriptSegment): string {
  if (!last) return next.text;
  const overlapInTime = segmentStartMs(next) < segmentEndMs(last);
  return trimNeighborWordOverlap(last.text, next.text, overlapInTime ? 1 : 3);
}
