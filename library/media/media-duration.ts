import { rmSync } from 'node:fs';
import { isEncryptedFile } from '../encryption/encrypted-container';
import { statOf } from '../folders';
import {
  diagnosticText,
  type FfmpegRun,
  ffmpegBin,
  inputFile,
  isFile,
  parseFfmpegDuration,
  parseFfmpegLastTime,
  spawnFfmpegAsync,
  wholeFile,
} from './ffmpeg';

const HEADER_LIMIT_MS = 12_000;
const FULL_PASS_LIMIT_MS = 60_000;
/** The lowest speed to expect, because network drives can be slow. */
const SLOWEST_BYTES_PER_MS = 5_000;

/** How long it may take to read a film to its end. */
export const readingLimitMs = (file: string) => (statOf(file)?.size ?? 0) / SLOWEST_BYTES_PER_MS;

const headerProbe = (file: string) => ['-hide_banner', ...inputFile(file)];
const fullPass = (file: string) => ['-hide_banner', ...wholeFile(file), '-c', 'copy', '-f', 'null', '-'];

/** Returns the duration in the header in milliseconds, or 0 if there is none. */
export async function probeHeaderDurationMs(file: string): Promise<number> {
  const program = programFor(file);
  return program ? headerOf(await spawnFfmpegAsync(program, headerProbe(file), HEADER_LIMIT_MS)) : 0;
}

/**
 * Returns the duration in milliseconds, or 0 if it can't be measured. If the header has none, as in files of a media
 * recorder, reads the whole file.
 */
export async function probeDurationMs(file: string): Promise<number> {
  const header = await probeHeaderDurationMs(file);
  if (header > 0) return header;
  const program = programFor(file);
  const run = program
    ? await spawnFfmpegAsync(program, fullPass(file), FULL_PASS_LIMIT_MS + readingLimitMs(file))
    : null;
  // If FFmpeg didn't reach the end, its last time is not the duration.
  return run?.status === 0 ? lengthOf(run) : 0;
}

const CLOCK_TOLERANCE_MS = 1_000;

/**
 * Chooses between the length by the recorder's clock and the measured one. The clock is exact to the millisecond, but
 * goes on while the computer sleeps or the disk is full. Then the measured one is right.
 */
export const chooseDurationMs = (told: number | null, measured: number): number =>
  told && (measured === 0 || Math.abs(told - measured) < CLOCK_TOLERANCE_MS) ? told : measured;

/** How much may be missing at the end of a copy: the last picture of a track can be shown for some time. */
const MISSING_AT_MOST_MS = 1_500;

/**
 * Whether FFmpeg has made a complete file from a recording of the given length. If the disk gets full in its last step,
 * it exits successfully, and only the length shows that something is missing. Deletes an incomplete file.
 */
export async function verifyFfmpegOutput(file: string, { status }: FfmpegRun, sourceMs = 0): Promise<boolean> {
  const lengthMs = status === 0 ? await probeDurationMs(file) : 0;
  if (lengthMs > 0 && lengthMs > sourceMs - MISSING_AT_MOST_MS) return true;
  rmSync(file, { force: true });
  return false;
}

const headerOf = (run: FfmpegRun) => parseFfmpegDuration(diagnosticText(run));
const lengthOf = (run: FfmpegRun) => parseFfmpegLastTime(diagnosticText(run)) || headerOf(run);

/**
 * Returns FFmpeg if it can read the file, or else an empty string. Trying it on an encrypted file would only take time.
 */
function programFor(file: string): string {
  return isFile(file) && !isEncryptedFile(file) ? ffmpegBin() : '';
}
