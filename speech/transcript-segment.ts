/** A recognised part of speech. Times are in milliseconds from the start of the recording. */
export type TranscriptSegment = {
  startMs: number;
  /** If missing, the segment has no duration. */
  endMs?: number;
  text: string;
  /** The number of the speaker, starting at 1. Missing or 0 if the speakers haven't been separated. */
  speaker?: number;
  /** The label to show. Missing or empty if there is none. */
  speakerName?: string;
};

/** A range in which one person speaks. Speaker separation numbers people from 0. */
export type SpeakerTurn = { startMs: number; endMs: number; speaker: number };

/**
 * The speaker of a turn if it can't be determined who speaks. In a segment, this becomes 0, because segments count from
 * 1.
 */
export const UNKNOWN_SPEAKER = -1;

export const segmentStartMs = ({ startMs }: Pick<TranscriptSegment, 'startMs'>) => Number(startMs) || 0;

export const segmentEndMs = (segment: Pick<TranscriptSegment, 'startMs' | 'endMs'>) =>
  Number.isFinite(segment.endMs) ? Number(segment.endMs) : segmentStartMs(segment);
