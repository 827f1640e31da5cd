import { renameSync, rmSync } from 'node:fs';
import { extname, resolve } from 'node:path';
import { writeWorkingFile } from '../../core/working-folder';
import { isEncryptedFile } from '../encryption/encrypted-container';
import { ensureLocal } from '../folders';
import { takePlaceOf } from '../storage';
import {
  AAC_SOUND,
  diagnosticText,
  type FfmpegRun,
  ffmpegBin,
  inputFile,
  isFile,
  isKnownSound,
  type MediaProbe,
  parseFfmpegProbe,
  spawnFfmpegAsync,
  wholeFile,
} from './ffmpeg';
import { hasMade, probeDurationMs, probeHeaderDurationMs, readingLimitMs } from './media-duration';

export * from './ffmpeg';
export { hasMade, probeDurationMs, probeHeaderDurationMs, toldLengthMs } from './media-duration';
export * from './thumbnails';

const PROBE_LIMIT_MS = 15_000;
const REMUX_LIMIT_MS = 120_000;
/** Sound is encoded much faster than it is played. */
const SLOWEST_SOUND = 10;
/** `soundMs` is how much sound is encoded meanwhile. */
export const remuxLimitMs = (source: string, soundMs = 0) =>
  REMUX_LIMIT_MS + readingLimitMs(source) + soundMs / SLOWEST_SOUND;
const ENCODE_LIMIT_MS = 600_000;

/** `path` is the resulting file, or the untouched source when `ok` is false. */
type MediaOutcome = {
  ok: boolean;
  path: string;
  method?: 'copy' | 'encode';
  /** Nothing had to be done. */
  already?: boolean;
  /** The file became an MP4. */
  mime?: 'video/mp4';
};

/** Which codecs a file holds. */
export async function probeMedia(program: string, source: string): Promise<MediaProbe> {
  return parseFfmpegProbe(
    diagnosticText(await spawnFfmpegAsync(program, ['-hide_banner', ...inputFile(source)], PROBE_LIMIT_MS)),
  );
}

type Making = {
  /** Ends the work early. */
  signal?: AbortSignal;
  /** How long the source is, where the caller has measured it. */
  sourceMs?: number;
};

/** Copies the streams into a new file whose header carries a duration. */
export async function remuxForSeek(source: string, destination?: string, making: Making = {}): Promise<MediaOutcome> {
  const from = resolve(source);
  const program = ffmpegBin();
  const to = destination ? resolve(destination) : `${from}.seek${extname(from) || '.webm'}`;
  if (!program || !isFile(from) || to === from) return { ok: false, path: source };
  ensureLocal(to);
  // A run that outlived a crash of the program may still be writing to the file of this name.
  remove(to);
  const indexFirst = extname(to).toLowerCase() === '.mp4' ? ['-movflags', '+faststart'] : [];
  const parameters = ['-y', '-fflags', '+genpts', ...wholeFile(from), '-c', 'copy', ...indexFirst, to];
  const sourceMs = making.sourceMs ?? (await probeDurationMs(from));
  const run = await spawnFfmpegAsync(program, parameters, remuxLimitMs(from), making.signal);
  return (await hasMade(to, run, sourceMs)) ? { ok: true, path: to } : { ok: false, path: source };
}

/**
 * Gives an MP4 that leaves this computer the picture and the sound that every program plays, in place. A picture in H.264
 * is copied. Where that fails, the film stays as it was.
 */
export async function ensureKnownStreams(film: string, signal?: AbortSignal): Promise<void> {
  const program = ffmpegBin();
  if (!program || extname(film).toLowerCase() !== '.mp4') return;
  const probe = await probeMedia(program, film);
  // The browsers of some distributions record no H.264.
  const isKnownPicture = ['', 'h264'].includes(probe.video);
  if (!isKnownPicture && (await transcodeToMp4(film, film, { signal })).ok) return;
  if (isKnownSound(probe)) return;
  const sourceMs = await probeDurationMs(film);
  const made = `${film}.sound.mp4`;
  writeWorkingFile(made, '');
  const parameters = ['-y', ...inputFile(film), '-c:v', 'copy', ...AAC_SOUND, '-movflags', '+faststart', made];
  const run = await spawnFfmpegAsync(program, parameters, remuxLimitMs(film, sourceMs), signal);
  if (await hasMade(made, run, sourceMs)) renameSync(made, film);
}

/** Encodes to H.264 and AAC. */
export async function transcodeToMp4(source: string, destination: string, making: Making = {}): Promise<MediaOutcome> {
  const program = ffmpegBin();
  if (!program) return { ok: false, path: destination };
  ensureLocal(destination);
  const working = `${destination}.part.mp4`;
  remove(working);
  const { hasAudio } = await probeMedia(program, source);
  const video = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '20', '-pix_fmt', 'yuv420p'];
  const audio = hasAudio ? AAC_SOUND : ['-an'];
  const parametersWith = (added: string[]) => [
    ...['-y', ...wholeFile(source), ...added, ...video],
    ...['-movflags', '+faststart', ...audio, working],
  ];
  const sourceMs = making.sourceMs ?? (await probeDurationMs(source));
  const run = await encodeH264(program, parametersWith, making.signal);
  if (!(await hasMade(working, run, sourceMs))) return { ok: false, path: source };
  renameSync(working, destination);
  return { ok: true, path: destination, method: 'encode' };
}

/**
 * Runs an encode in which each picture keeps its time: else a film whose pictures come irregularly gets up to a thousand
 * a second. It runs once more with the picture cropped by a pixel when libx264 refuses an odd width or height, which
 * captured windows often have. `parametersWith` places what is added before the encoder's parameters.
 */
export async function encodeH264(
  program: string,
  parametersWith: (added: string[]) => string[],
  signal?: AbortSignal,
): Promise<FfmpegRun> {
  let added = ['-fps_mode', 'vfr'];
  const encode = () => spawnFfmpegAsync(program, parametersWith(added), ENCODE_LIMIT_MS, signal);
  let run = await encode();
  // No name of it is known both before FFmpeg 5.1 and from 9 on.
  if (diagnosticText(run).includes("Unrecognized option 'fps_mode'")) {
    added = ['-vsync', 'vfr'];
    run = await encode();
  }
  if (run.status === 0 || !diagnosticText(run).includes('not divisible by 2')) return run;
  added.push('-vf', 'crop=trunc(iw/2)*2:trunc(ih/2)*2');
  return encode();
}

/** An MP4 for the library: the same streams when that gives a file with a duration, else an encode. */
export async function libraryMp4FromSource(
  source: string,
  destination: string,
  signal?: AbortSignal,
): Promise<MediaOutcome> {
  const making = { signal, sourceMs: await probeDurationMs(source) };
  const copy = await remuxForSeek(source, `${destination}.copy.mp4`, making);
  if (copy.ok) {
    if ((await probeHeaderDurationMs(copy.path)) > 0) {
      renameSync(copy.path, destination);
      return { ok: true, path: destination, method: 'copy' };
    }
    remove(copy.path);
  }
  return transcodeToMp4(source, destination, making);
}

/**
 * Gives a recording a header with a duration, in place. A recording that only fits into an MP4 moves to `<file>.mp4`,
 * so go on with the answered `path`.
 */
export async function ensureSeekableMedia(file: string, options: { force?: boolean } = {}): Promise<MediaOutcome> {
  const failed = { ok: false, path: file };
  if (!isFile(file) || isEncryptedFile(file)) return failed;
  if (!options.force && (await probeHeaderDurationMs(file)) > 0) return { ok: true, path: file, already: true };

  const making = { sourceMs: await probeDurationMs(file) };
  const same = await remuxForSeek(file, undefined, making);
  const remuxed = same.ok ? same : await remuxForSeek(file, `${file}.seek.mp4`, making);
  if (!remuxed.ok) return failed;
  const path = same.ok || file.toLowerCase().endsWith('.mp4') ? file : `${file}.mp4`;
  if (!(await takePlaceOf(file, remuxed.path, path))) return failed;
  return same.ok ? { ok: true, path } : { ok: true, path, mime: 'video/mp4' };
}

const remove = (path: string) => rmSync(path, { force: true });
