/** Finds the parts of a recording in which somebody speaks, by their loudness. */

import { pcmLevel, SAMPLE_RATE } from './pcm';
import type { SpeechRange } from './speech-ranges';
import { segmentEndMs, segmentStartMs, type TranscriptSegment } from './transcript-segment';
import type { WavAudio } from './wav-audio';

/** A range of samples. `to` is not included. */
export type SampleRange = { from: number; to: number };

export const msToSamples = (ms: number) => (ms * SAMPLE_RATE) / 1000;

const FRAME_MS = 30;
const FRAME = msToSamples(FRAME_MS);
const FRAMES_AT_ONCE = 1000;
const SPEECH_LEVEL = 40;
const HANG = msToSamples(400);
const PRE_ROLL = msToSamples(150);
const SHORTEST = msToSamples(350);
const SHORTEST_SURE_MS = 1000;
const LONGEST_MS = 60_000;
const EARLIEST_CUT_SHARE = 0.75;

/**
 * Returns the loudness of each frame of 30 ms. Reads the audio in blocks, because all samples of a long meeting would
 * take too much memory.
 */
export async function frameLevels({ samples, read }: WavAudio): Promise<number[]> {
  const levels: number[] = [];
  for (let from = 0; from < samples; from += FRAME * FRAMES_AT_ONCE) {
    const pcm = await read(from, Math.min(samples, from + FRAME * FRAMES_AT_ONCE));
    for (let at = 0; at < pcm.length; at += 2 * FRAME) levels.push(pcmLevel(pcm.subarray(at, at + 2 * FRAME)));
  }
  return levels;
}

const levelsIn = (levels: readonly number[], { startMs, endMs }: SpeechRange) =>
  levels.slice(Math.max(0, Math.floor(startMs / FRAME_MS)), Math.max(0, Math.ceil(endMs / FRAME_MS)));

/** Returns a level for each share of the recording: for 0.1, the level that 10 % of it stays below. */
function levelsAbove(levels: readonly number[], ...shares: number[]): number[] {
  const sorted = Float64Array.from(levels).sort();
  return shares.map((share) => sorted[Math.floor(share * levels.length)] ?? 0);
}

const FAINTEST = 8;
const LOUDEST_TO_SOFTEST = 8;

/**
 * Returns the lowest level that counts as sound. It is lower for soft recordings, of which otherwise only the loudest
 * moments would count.
 */
export function audibleLevel(levels: readonly number[]): number {
  const [noise = 0, loudest = 0] = levelsAbove(levels, 0.1, 0.99);
  return Math.min(SPEECH_LEVEL, Math.max(FAINTEST, loudest / LOUDEST_TO_SOFTEST, LOUDER_THAN_NOISE * noise));
}

/** Nobody speaks faster than this. */
const LEAST_MS_PER_CHARACTER = 15;

/**
 * Removes segments that nobody can have said, because there is too little sound for their text. Recognisers also write
 * sentences for silence or clicks. Segments that last longer than the recording are shortened.
 */
export function removeInaudibleSegments<Segment extends TranscriptSegment>(
  segments: readonly Segment[],
  levels: readonly number[],
  leastLevel: number,
) {
  const durationMs = levels.length * FRAME_MS;
  return segments.flatMap((segment): Segment[] => {
    const startMs = segmentStartMs(segment);
    const endMs = Math.min(durationMs, segmentEndMs(segment));
    // The times of short segments are imprecise, so the sound around them counts as well.
    const reachMs = Math.max(0, SHORTEST_SURE_MS - (endMs - startMs)) / 2;
    const soundMs = speechMsIn(levels, { startMs: startMs - reachMs, endMs: endMs + reachMs }, leastLevel);
    return soundMs > 0 && soundMs >= LEAST_MS_PER_CHARACTER * segment.text.length ? [{ ...segment, endMs }] : [];
  });
}

/** Speech must be this many times louder than a constant hum or hiss. */
const LOUDER_THAN_NOISE = 1.5;
/** Sound this close to a segment belongs to it, because recognisers only know roughly where words begin and end. */
const SEGMENT_MARGIN_MS = 250;

/** Returns the levels, with 0 for all frames that can't be speech. */
export function speechLevels(levels: readonly number[]): number[] {
  const [noise = 0] = levelsAbove(levels, 0.1);
  const leastLevel = Math.max(SPEECH_LEVEL, LOUDER_THAN_NOISE * noise);
  return levels.map((level) => (level >= leastLevel ? level : 0));
}

/** Returns the levels, with 0 for all frames that the segments cover. */
export function levelsOutsideSegments(
  segments: readonly Pick<TranscriptSegment, 'startMs' | 'endMs'>[],
  levels: readonly number[],
): number[] {
  const beside = [...levels];
  for (const segment of segments) {
    const from = Math.max(0, Math.floor((segmentStartMs(segment) - SEGMENT_MARGIN_MS) / FRAME_MS));
    beside.fill(0, from, Math.max(from, Math.ceil((segmentEndMs(segment) + SEGMENT_MARGIN_MS) / FRAME_MS)));
  }
  return beside;
}

export const speechMsIn = (levels: readonly number[], range: SpeechRange, leastLevel = SPEECH_LEVEL) =>
  FRAME_MS * levelsIn(levels, range).filter((level) => level >= leastLevel).length;

/** How far the border between two segments may be from the pause to which it belongs. */
const BORDER_REACH_MS = 1000;
const SHORTEST_PAUSE_MS = 240;

/**
 * Moves the start and end of each segment to where its speech starts and ends. In the results of full-sized models, a
 * segment lasts until the next one begins, whatever pause is between them, and even that time may be off by a second.
 */
export function fittedToSound(segments: readonly TranscriptSegment[], speech: readonly number[]): TranscriptSegment[] {
  const fitted = segments.map((segment) => ({
    ...segment,
    startMs: segmentStartMs(segment),
    endMs: segmentEndMs(segment),
  }));
  fitted.forEach((next, i) => {
    const last = fitted[i - 1];
    if (last) partAtPause(last, next, speech);
  });
  return fitted.map((segment) => ({ ...segment, ...soundWithin(segment, speech) }));
}

/** Moves the border between two adjoining segments to the longest pause near it. */
function partAtPause(last: SpeechRange, next: SpeechRange, speech: readonly number[]) {
  if (Math.abs(next.startMs - last.endMs) >= SHORTEST_PAUSE_MS) return;
  const pause = longestPauseNear(next.startMs, speech);
  if (!pause) return;
  // If a segment would lose most of its speech, the pause is in the middle of it and not the border.
  const keepsMost = (shorter: SpeechRange, whole: SpeechRange) =>
    2 * speechMsIn(speech, shorter) > speechMsIn(speech, whole);
  if (!keepsMost({ startMs: last.startMs, endMs: pause.startMs }, last)) return;
  if (!keepsMost({ startMs: pause.endMs, endMs: next.endMs }, next)) return;
  last.endMs = pause.startMs;
  next.startMs = pause.endMs;
}

/**
 * Shortens a range so that it starts with its first sound and ends with its last one. A silent range stays as it is.
 */
function soundWithin(range: SpeechRange, speech: readonly number[]): SpeechRange {
  const { startMs, endMs } = range;
  const levels = levelsIn(speech, range);
  const from = levels.findIndex(Boolean);
  if (from < 0) return { startMs, endMs };
  const to = levels.findLastIndex(Boolean) + 1;
  const first = Math.floor(startMs / FRAME_MS);
  return {
    startMs: Math.max(startMs, (first + from) * FRAME_MS),
    endMs: Math.min(endMs, (first + to) * FRAME_MS),
  };
}

function longestPauseNear(ms: number, speech: readonly number[]): SpeechRange | null {
  const until = Math.min(speech.length, Math.ceil((ms + BORDER_REACH_MS) / FRAME_MS));
  let [from, to] = [0, 0];
  for (let i = Math.max(0, Math.floor((ms - BORDER_REACH_MS) / FRAME_MS)); i < until; i += 1) {
    if (speech[i]) continue;
    let first = i;
    while (first > 0 && !speech[first - 1]) first -= 1;
    while (i < speech.length && !speech[i]) i += 1;
    if (i - first > to - from) [from, to] = [first, i];
  }
  return (to - from) * FRAME_MS < SHORTEST_PAUSE_MS ? null : { startMs: from * FRAME_MS, endMs: to * FRAME_MS };
}

export function splitSpeechWindows(levels: readonly number[], samples: number): SampleRange[] {
  const windows: SampleRange[] = [];
  const close = (from: number, to: number) => {
    if (to - from >= SHORTEST) windows.push({ from, to });
  };
  let openFrom: number | null = null;
  let hangEnd = 0;
  levels.forEach((level, i) => {
    const at = i * FRAME;
    if (level >= SPEECH_LEVEL) {
      hangEnd = at + HANG;
      openFrom ??= Math.max(0, at - PRE_ROLL);
    } else if (openFrom !== null && at >= hangEnd) {
      close(openFrom, at);
      openFrom = null;
    }
  });
  if (openFrom !== null) close(openFrom, samples);
  // The only loud moment may be at the end, and too short for a window. If the recording is loud on average, all of it
  // becomes one.
  const energy = levels.reduce((sum, level) => sum + level ** 2, 0);
  if (!windows.length && energy >= levels.length * SPEECH_LEVEL ** 2) close(0, samples);
  return windows;
}

/** Splits a window at its quietest moments into parts that are at most `longestMs` long. */
export function cutLongWindow(
  { from, to }: SampleRange,
  levels: readonly number[],
  longestMs = LONGEST_MS,
): SampleRange[] {
  const longest = msToSamples(longestMs);
  if (to - from <= longest) return [{ from, to }];
  const [first, last] = [
    Math.ceil((from + EARLIEST_CUT_SHARE * longest) / FRAME),
    Math.floor((from + longest) / FRAME),
  ];
  let quietest = first;
  for (let i = first; i <= last; i += 1) if ((levels[i] ?? 0) < (levels[quietest] ?? 0)) quietest = i;
  const cut = quietest * FRAME;
  return [{ from, to: cut }, ...cutLongWindow({ from: cut, to }, levels, longestMs)];
}
