/**
 * One pass of the model over a whole recording can lose speech: it skips seconds, stops early, or folds minutes into a
 * few long segments. What is missing is heard again, and only that.
 */

import { mergeWindows, segmentCoverageMs } from './merge-segments';
import {
  cutLongWindow,
  frameLevels,
  heardAloud,
  levelsIn,
  type SampleRange,
  samplesIn,
  splitSpeechWindows,
  withSilentEnds,
} from './speech-windows';
import { spokenWordList, trimNeighborWordOverlap } from './spoken-text';
import type { TranscribeWindow, WindowOptions } from './transcribe-window';
import {
  GAP_MARGIN_MS,
  interiorGapRanges,
  isSparseBatchTranscript,
  longSegmentSliceRanges,
  needsSpeechBackfill,
  type TimeRange,
} from './transcript-gaps';
import { segmentEndMs, segmentStartMs, type TranscriptSegment } from './transcript-segment';
import { openWavAudio, type WavAudio } from './wav-audio';

const SHORTEST_WINDOW = samplesIn(350);

type Segments = readonly TranscriptSegment[];
type Outside = { transcribeWindow: TranscribeWindow; perSliceCliBlocked: () => boolean };

export async function backfillSpeechWindows(
  segments: Segments,
  wavPath: string,
  workDir: string,
  options: Pick<WindowOptions, 'budget' | 'preferCli' | 'signal'>,
  { transcribeWindow, perSliceCliBlocked }: Outside,
): Promise<Segments> {
  // Where the server hears nothing, there is nothing: asking the command line as well would mean to stop and start the
  // server for each key that somebody presses.
  const how = { ...options, liveCaptions: !options.preferCli };
  async function listenTo(audio: WavAudio): Promise<Sound> {
    const levels = await frameLevels(audio);
    return {
      samples: audio.samples,
      levels,
      async hear({ from, to }) {
        const startMs = Math.round(from / samplesIn(1));
        return heardAloud(await transcribeWindow(await audio.read(from, to), startMs, workDir, how), levels);
      },
    };
  }
  try {
    const audio = await openWavAudio(wavPath);
    try {
      const sound = await listenTo(audio);
      return await backfill(heardAloud(segments, sound.levels), sound, perSliceCliBlocked);
    } finally {
      await audio.close();
    }
  } catch (error) {
    options.signal?.throwIfAborted();
    if (!segments.length) throw error;
    console.warn('tavlo: speech backfill failed, the transcript stays as it is:', error);
    return segments;
  }
}

/** A recording: how long it is, how loud each of its frames is, and what is said in a part of it. */
type Sound = {
  samples: number;
  levels: readonly number[];
  hear: (window: SampleRange) => Promise<TranscriptSegment[]>;
};

async function backfill(segments: Segments, sound: Sound, serverIsDown: () => boolean): Promise<Segments> {
  const durationMs = Math.round(sound.samples / samplesIn(1));
  const longSegments = segments.filter((segment) => longSegmentSliceRanges(segment).length > 0);
  if (!needsSpeechBackfill(segments, durationMs) && !longSegments.length) return segments;
  if (segments.length > 0 && serverIsDown()) {
    console.warn('tavlo: meeting finish speech backfill skipped (Tavlo-Transcribe unavailable)');
    return segments;
  }
  if (!segments.length || isSparseBatchTranscript(segments, durationMs)) return hearAllSpeech(segments, sound);

  const gaps = interiorGapRanges(segments, durationMs);
  if (gaps.length) console.info('tavlo: meeting finish gap backfill', { gaps: gaps.length, durationMs });
  const found: TranscriptSegment[] = [];
  for (const gap of gaps) found.push(...(await hearGap(gap, sound)));

  if (longSegments.length) {
    console.info('tavlo: meeting finish long segment resplit', { segments: longSegments.length, durationMs });
  }
  const replaced = new Map<TranscriptSegment, TranscriptSegment[]>();
  for (const segment of longSegments) replaced.set(segment, await hearInSlices(segment, sound));
  const refined = segments.flatMap((segment) => replaced.get(segment) ?? segment);
  return mergeWindows([...refined, ...found.filter((row) => !isSaidIn(segments, row))], []);
}

const middleMs = (segment: TranscriptSegment) => (segmentStartMs(segment) + segmentEndMs(segment)) / 2;

/** The edges of a gap are heard with it, and the last word before it is recognised once more. */
const isSaidIn = (segments: Segments, row: TranscriptSegment) =>
  segments.some((segment) => segmentStartMs(segment) <= middleMs(row) && middleMs(row) < segmentEndMs(segment));

/** For a pass that heard next to nothing. It stays when hearing again brings even less. */
async function hearAllSpeech(segments: Segments, { samples, levels, hear }: Sound): Promise<Segments> {
  const windows = splitSpeechWindows(levels, samples);
  if (!segments.length && windows.length <= 1) return segments;
  console.info('tavlo: meeting finish sparse cli transcript', { segments: segments.length, windows: windows.length });
  const rows: TranscriptSegment[] = [];
  for (const window of windows.flatMap((window) => cutLongWindow(window, levels))) rows.push(...(await hear(window)));
  const heard = mergeWindows(rows, []);
  return segmentCoverageMs(heard).textChars < segmentCoverageMs(segments).textChars ? segments : heard;
}

/** Whoever records a screen is silent for long stretches, and a recogniser that hears only noise makes words of it. */
async function hearGap(gap: TimeRange, sound: Sound): Promise<TranscriptSegment[]> {
  const [from, to] = [samplesIn(gap.startMs), Math.min(sound.samples, samplesIn(gap.endMs))];
  const levels = levelsIn(sound.levels, gap);
  const spoken = splitSpeechWindows(withSilentEnds(levels, GAP_MARGIN_MS), to - from);
  const whole = { from: 0, to: to - from };
  const isLong = cutLongWindow(whole, levels).length > 1;
  const windows = isLong || !spoken.length ? spoken.flatMap((window) => cutLongWindow(window, levels)) : [whole];
  const heard: TranscriptSegment[] = [];
  for (const window of windows) heard.push(...(await sound.hear({ from: from + window.from, to: from + window.to })));
  return heard;
}

async function hearRange({ startMs, endMs }: TimeRange, { samples, hear }: Sound): Promise<TranscriptSegment[]> {
  const window = { from: samplesIn(startMs), to: Math.min(samples, samplesIn(endMs)) };
  return window.to - window.from < SHORTEST_WINDOW ? [] : hear(window);
}

/** What the slices of a long segment say in its place, or the segment when that is too little. */
async function hearInSlices(segment: TranscriptSegment, sound: Sound): Promise<TranscriptSegment[]> {
  const slices = longSegmentSliceRanges(segment);
  const kept: TranscriptSegment[] = [];
  for (const [i, slice] of slices.entries()) {
    // Neighbours share some audio; each speaks for its half of it.
    const [previous, next] = [slices[i - 1], slices[i + 1]];
    const fromMs = previous ? (previous.endMs + slice.startMs) / 2 : Number.NEGATIVE_INFINITY;
    const untilMs = next ? (slice.endMs + next.startMs) / 2 : Number.POSITIVE_INFINITY;
    for (const heard of await hearRange(slice, sound)) {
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
