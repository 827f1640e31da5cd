/** Splits transcript segments where the speaker changes. */

import { type SpeakerTurn, segmentEndMs, segmentStartMs, type TranscriptSegment } from './transcript-segment';

/**
 * Splits segments at the turns. Each part gets the speaker number of its turn, which counts from 0. Segments count from
 * 1, so pass the result to `assignSpeakers`, which corrects the numbers.
 */
export function splitSegmentsAtSpeakerTurns(
  segments: readonly TranscriptSegment[],
  turns: readonly SpeakerTurn[],
): TranscriptSegment[] {
  const joined = joinTurns(turns);
  return segments.flatMap((segment) => splitSegmentAtTurns(segment, joined));
}

/** Expects the turns in order of time, without overlaps between turns of the same speaker. */
function splitSegmentAtTurns(segment: TranscriptSegment, turns: readonly SpeakerTurn[]): TranscriptSegment[] {
  const [startMs, endMs] = [segmentStartMs(segment), segmentEndMs(segment)];
  const heard = turns.filter((turn) => Math.min(endMs, turn.endMs) > Math.max(startMs, turn.startMs));
  const [only] = heard;
  if (!only) return [segment];
  if (heard.length === 1) return [{ ...segment, speaker: only.speaker }];

  const words = segment.text.split(/\s+/).filter(Boolean);
  const wordsUntil = (ms: number) =>
    words.length * Math.min(1, Math.max(0, (ms - startMs) / Math.max(1, endMs - startMs)));
  const pieces = heard.flatMap((turn) => {
    // Rounded outwards, because a word at the border may belong to either speaker.
    const first = Math.floor(wordsUntil(turn.startMs));
    const text = words.slice(first, Math.max(first + 1, Math.ceil(wordsUntil(turn.endMs)))).join(' ');
    const piece = { startMs: Math.max(startMs, turn.startMs), endMs: Math.min(endMs, turn.endMs), text };
    return text ? [{ ...segment, ...piece, speaker: turn.speaker }] : [];
  });
  return pieces.length ? pieces : [segment];
}

/**
 * Sorts the turns, and joins those of the same speaker that overlap or touch. Live captions analyse the same audio
 * several times. Without this, a segment would be split at the turns of every analysis, and its text repeated.
 */
function joinTurns(turns: readonly SpeakerTurn[]): SpeakerTurn[] {
  const joined: SpeakerTurn[] = [];
  const latest = new Map<number, SpeakerTurn>();
  for (const turn of turns.toSorted((a, b) => a.startMs - b.startMs)) {
    const last = latest.get(turn.speaker);
    if (last && turn.startMs <= last.endMs) {
      last.endMs = Math.max(last.endMs, turn.endMs);
    } else {
      const own = { ...turn };
      latest.set(turn.speaker, own);
      joined.push(own);
    }
  }
  return joined;
}
