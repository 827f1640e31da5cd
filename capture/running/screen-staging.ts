import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonRecord, writeStateFile } from '../../core/state-file';
import { statOf } from '../../library/folders';
import type { SpeechRange } from '../../speech/speech-ranges';
import { stagingId } from './staging-folder';

/**
 * Reads and writes the staging folder of a screen capture, and finds out how long the capture is if only the folder is
 * left.
 */

/** A smaller file contains no video. */
export const MIN_VIDEO_BYTES = 64;

/** Times in milliseconds since 1970. `restoreAtMs` is null until the microphone is back. */
type MicGap = { dropAtMs: number; restoreAtMs: number | null };

export type TimingCheckpoint = {
  /** Recorded time, without the pauses. */
  liveMs: number;
  pausedMs: number;
  durationMs: number;
  /** The event that caused the checkpoint. */
  event: string;
  micGaps?: MicGap[];
};

/** The times that a recorder sends with its reports. */
export type TimingReport = { readonly [Field in 'liveMs' | 'pausedMs' | 'durationMs' | 'event']?: unknown };

type ScreenMeta = { id: string; mime?: string; quality?: string; width?: number; height?: number };

export type StagingEntry = {
  id: string;
  dir: string;
  /** Whether it contains a video that can be recovered. */
  usable: boolean;
  meta: ScreenMeta | null;
  timing: Partial<TimingCheckpoint> | null;
};

export const parseRecStagingId = (name: string): string => stagingId('rec', name);
export const videoWebmPath = (folder: string): string => join(folder, 'video.webm');
export const metaPath = (folder: string): string => join(folder, 'meta.json');
export const timingPath = (folder: string): string => join(folder, 'timing.json');
export const liveNotesPath = (folder: string): string => join(folder, 'live-notes.md');

/** Returns the path of the staged video. Some captures have to be converted to MP4 before their length can be read. */
export const stagedVideoPath = (folder: string, mimeType: string | null): string =>
  mimeType?.includes('mp4') ? `${videoWebmPath(folder)}.mp4` : videoWebmPath(folder);

/**
 * Returns the video in the folder, or an empty string if there is none. An interrupted recovery can have left it as an
 * MP4.
 */
export function stagedVideo(folder: string): string {
  const paths = ['video/webm', 'video/mp4'].map((type) => stagedVideoPath(folder, type));
  return paths.find((path) => fileSizeBytes(path) >= MIN_VIDEO_BYTES) ?? '';
}

const videoUsable = (folder: string): boolean => stagedVideo(folder) !== '';

export function fileSizeBytes(path: string): number {
  const found = statOf(path);
  return found?.isFile() ? found.size : 0;
}

/** Returns when the capture was last written. A capture that is recovered days later keeps this date. */
export const recordedAt = (path: string): string => (statOf(path)?.mtime ?? new Date()).toISOString();

export const readJson = <Content extends object>(path: string) => readJsonRecord(path) as Partial<Content> | null;

/** Writes the file completely or not at all. Doesn't create the folder, which may have been removed on purpose. */
export const writeJson = (path: string, content: object): Promise<void> =>
  writeStateFile(path, JSON.stringify(content, null, 2));

const micSpeechPath = (folder: string): string => join(folder, 'mic-speech.json');

/** When the microphone heard the user speak. Without this, the user's voice can't be told from the others. */
export const readMicSpeech = (folder: string): SpeechRange[] =>
  readJson<{ ranges: SpeechRange[] }>(micSpeechPath(folder))?.ranges ?? [];

export const saveMicSpeech = (folder: string, ranges: readonly SpeechRange[]): Promise<void> =>
  writeStateFile(micSpeechPath(folder), JSON.stringify({ ranges }));

export function listRecStagingDirs(root: string): StagingEntry[] {
  return subfoldersOf(root).flatMap((name) => {
    const id = parseRecStagingId(name);
    if (!id) return [];
    const dir = join(root, name);
    const meta = readJson<ScreenMeta>(metaPath(dir)) as ScreenMeta | null;
    return [{ id, dir, usable: videoUsable(dir), meta, timing: readJson<TimingCheckpoint>(timingPath(dir)) }];
  });
}

export function subfoldersOf(root: string): string[] {
  try {
    const entries = readdirSync(root, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  } catch {
    return [];
  }
}

/** Converts a value to whole milliseconds; 0 if it isn't a valid time. */
function ms(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? Math.max(0, Math.round(number)) : 0;
}

/** Returns the checkpoint after a report. Times that the report doesn't mention stay as they were. */
export function mergeTiming(before: Partial<TimingCheckpoint> | null, report: TimingReport): TimingCheckpoint {
  const liveMs = ms(report.liveMs) || ms(before?.liveMs);
  const saysPaused = report.pausedMs !== undefined && report.pausedMs !== null && report.pausedMs !== '';
  return {
    liveMs,
    pausedMs: ms(saysPaused ? report.pausedMs : before?.pausedMs),
    durationMs: ms(report.durationMs) || liveMs || ms(before?.durationMs),
    event: String(report.event || before?.event || ''),
    ...(before?.micGaps ? { micGaps: before.micGaps } : {}),
  };
}

/**
 * Adds a gap when the microphone is lost, and ends it when the microphone is back. Coming back without being lost adds
 * an empty gap.
 */
export function updateMicGaps(gaps: readonly MicGap[], isBack: boolean, atMs: number): MicGap[] {
  if (!isBack) return [...gaps, { dropAtMs: atMs, restoreAtMs: null }];
  const open = gaps.findLastIndex(({ restoreAtMs }) => restoreAtMs === null);
  if (open < 0) return [...gaps, { dropAtMs: atMs, restoreAtMs: atMs }];
  return gaps.map((gap, index) => (index === open ? { ...gap, restoreAtMs: atMs } : gap));
}

/** The recorded time that the recorder itself reported last. */
export function reportedLiveMs(timing: Partial<TimingCheckpoint> | null | undefined): number {
  return ms(timing?.liveMs) || ms(timing?.durationMs);
}

/** Measured durations include the pauses; reported ones don't. */
export function resolveRecoveredDuration({
  reportedMs = 0,
  timelineMs = 0,
  audioMs = 0,
  videoMs = 0,
  pausedMs = 0,
}): number {
  return ms(reportedMs) || ms(timelineMs) || ms(Math.max(ms(audioMs), ms(videoMs)) - ms(pausedMs));
}
