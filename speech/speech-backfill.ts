/**
 * One pass of the model over a whole recording can lose speech: it skips seconds, stops early, or folds minutes into a
 * few long segments. What is missing is heard again, and only that.
 */

import { mergeWindows, segmentCoverageMs } from './merge-segments';
import {
  cutLongWindow,
  frameLevels,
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
  const hear = (audio: WavAudio) => async (window: SampleRange) => {
    const startMs = Math.round(window.from / samplesIn(1));
    return transcribeWindow(await audio.read(window.from, window.to), startMs, workDir, options);
  };
  try {
    const audio = await openWavAudio(wavPath);
    try {
      return await backfill(segments, audio, hear(audio), perSliceCliBlocked);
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

type Hear = (window: SampleRange) => Promise<TranscriptSegment[]>;

async function backfill(segments: Segments, audio: WavAudio, hear: Hear, serverIsDown: () => boolean) {
  const durationMs = Math.round(audio.samples / samplesIn(1));
  const longSegments = segments.filter((segment) => longSegmentSliceRanges(segment).length > 0);
  if (!needsSpeechBackfill(segments, durationMs) && !longSegments.length) return segments;
  if (segments.length > 0 && serverIsDown()) {
    console.warn('tavlo: meeting finish speech backfill skipped (Tavlo-Transcribe unavailable)');
    return segments;
  }
  if (!segments.length || isSparseBatchTranscript(segments, durationMs)) return hearAllSpeech(segments, audio, hear);

  const gaps = interiorGapRanges(segments, durationMs);
  if (gaps.length) console.info('tavlo: meeting finish gap backfill', { gaps: gaps.length, durationMs });
  const found: TranscriptSegment[][] = [];
  for (const gap of gaps) found.push(await hearGap(gap, audio, hear));

  if (longSegments.length) {
    console.info('tavlo: meeting finish long segment resplit', { segments: longSegments.length, durationMs });
  }
  const replaced = new Map<TranscriptSegment, TranscriptSegment[]>();
  for (const segment of longSegments) replaced.set(segment, await hearInSlices(segment, audio, hear));
  const refined = segments.flatMap((segment) => replaced.get(segment) ?? segment);
  return found.reduce<TranscriptSegment[]>(mergeWindows, mergeWindows(refined, []));
}

/** For a pass that heard next to nothing. It stays when hearing again brings even less. */
async function hearAllSpeech(segments: Segments, audio: WavAudio, hear: Hear): Promise<Segments> {
  const levels = await frameLevels(audio);
  const windows = splitSpeechWindows(levels, audio.samples);
  if (!segments.length && windows.length <= 1) return segments;
  console.info('tavlo: meeting finish sparse cli transcript', { segments: segments.length, windows: windows.length });
  let heard: TranscriptSegment[] = [];
  for (const window of windows.flatMap((window) => cutLongWindow(window, levels))) {
    heard = mergeWindows(heard, await hear(window));
  }
  return segmentCoverageMs(heard).textChars < segmentCoverageMs(segments).textChars ? segments : heard;
}

/** Whoever records a screen is silent for long stretches, and a recogniser that hears only noise makes words of it. */
async function hearGap({ startMs, endMs }: TimeRange, audio: WavAudio, hear: Hear): Promise<TranscriptSegment[]> {
  const [from, to] = [samplesIn(startMs), Math.min(audio.samples, samplesIn(endMs))];
  const samples = to - from;
  const levels = await frameLevels({ samples, read: (start, end) => audio.read(from + start, from + end) });
  const spoken = splitSpeechWindows(withSilentEnds(levels, GAP_MARGIN_MS), samples);
  const whole = { from: 0, to: samples };
  const isLong = cutLongWindow(whole, levels).length > 1;
  const windows = isLong || !spoken.length ? spoken.flatMap((window) => cutLongWindow(window, levels)) : [whole];
  let heard: TranscriptSegment[] = [];
  for (const window of windows)
    heard = mergeWindows(heard, await hear({ from: from + window.from, to: from + window.to }));
  return heard;
}

async function hearRange({ startMs, endMs }: TimeRange, audio: WavAudio, hear: Hear): Promise<TranscriptSegment[]> {
  const window = { from: samplesIn(startMs), to: Math.min(audio.samples, samplesIn(endMs)) };
  return window.to - window.from < SHORTEST_WINDOW ? [] : hear(window);
}

/** What the slices of a long segment say in its place, or the segment when that is too little. */
async function hearInSlices(segment: TranscriptSegment, audio: WavAudio, hear: Hear): Promise<TranscriptSegment[]> {
  const slices = longSegmentSliceRanges(segment);
  const kept: TranscriptSegment[] = [];
  for (const [i, slice] of slices.entries()) {
    // Neighbours share some audio; each speaks for its half of it.
    const [previous, next] = [slices[i - 1], slices[i + 1]];
    const fromMs = previous ? (previous.endMs + slice.startMs) / 2 : Number.NEGATIVE_INFINITY;
    const untilMs = next ? (slice.endMs + next.startMs) / 2 : Number.POSITIVE_INFINITY;
    for (const heard of await hearRange(slice, audio, hear)) {
      const middleMs = (segmentStartMs(heard) + segmentEndMs(heard)) / 2;
      const text = withoutRepeatedStart(kept.at(-1), heard);
      if (text && middleMs >= fromMs && middleMs < untilMs) kept.push({ ...heard, text });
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
