import { splitSegmentsAtSpeakerTurns } from '../speech/segment-speaker-split';
import { applyCaptureSpeakerNames, applyMicSpeech } from '../speech/speaker-names';
import type { SpeechRange } from '../speech/speech-ranges';
import { type SpeakerTurn, segmentEndMs, segmentStartMs, type TranscriptSegment } from '../speech/transcript-segment';
import { assignSpeakers } from '../speech/voices/assign-speakers';

type Segments = readonly TranscriptSegment[];
type Speakers = { localName: string; micSpeech: readonly SpeechRange[] };

/** Identifies a segment by its time and words. */
const keyOf = ({ startMs, endMs, text }: TranscriptSegment) => `${startMs} ${endMs} ${text}`;

/**
 * Splits live segments where another speaker begins. Every pass of speaker separation covers only the last minute or
 * so, which overlaps with the previous pass. That's why the original segments are split again: splitting the pieces of
 * an earlier pass would duplicate their text.
 */
export function createSpeakerCuts() {
  const pieces = new Map<string, TranscriptSegment[]>();

  return {
    cut(segments: Segments, turns: readonly SpeakerTurn[]) {
      const firstMs = Math.min(...turns.map(({ startMs }) => startMs));
      for (const segment of segments) {
        const [startMs, endMs] = [segmentStartMs(segment), segmentEndMs(segment)];
        const isKnown = pieces.has(keyOf(segment));
        if (!turns.some((turn) => turn.startMs < endMs && turn.endMs > startMs)) continue;
        // This pass no longer covers the start of the segment, so the pieces of an earlier pass stay.
        if (isKnown && startMs < firstMs) continue;
        pieces.set(keyOf(segment), assignSpeakers(splitSegmentsAtSpeakerTurns([segment], turns), turns));
      }
    },

    /** Returns the split segments with the names of their speakers. */
    labelled(segments: Segments, { localName, micSpeech }: Speakers): TranscriptSegment[] {
      const cut = segments.flatMap((segment) => pieces.get(keyOf(segment)) ?? segment);
      const voices = new Set(cut.flatMap(({ speaker }) => speaker || []));
      return voices.size > 1
        ? applyCaptureSpeakerNames(cut, localName, micSpeech)
        : applyMicSpeech(cut, micSpeech, localName);
    },
  };
}
