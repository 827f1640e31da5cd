import { type SpeakerTurn, segmentEndMs, segmentStartMs, type TranscriptSegment } from '../transcript-segment';

/**
 * Assigns each segment to the person who speaks the longest in it without a break. Segments in which nobody was heard
 * stay unchanged.
 */
export function assignSpeakers(segments: TranscriptSegment[], turns: readonly SpeakerTurn[]): TranscriptSegment[] {
  if (!turns.length) return segments;
  return segments.map((segment) => {
    const [startMs, endMs] = [segmentStartMs(segment), segmentEndMs(segment)];
    let longestMs = 0;
    let speaker = segment.speaker;
    for (const turn of turns) {
      const sharedMs = Math.min(endMs, turn.endMs) - Math.max(startMs, turn.startMs);
      if (sharedMs <= longestMs) continue;
      longestMs = sharedMs;
      speaker = turn.speaker + 1;
    }
    return longestMs ? { ...segment, speaker } : { ...segment };
  });
}
