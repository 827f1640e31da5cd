import { renameSync, rmSync } from 'node:fs';
import { extname, resolve } from 'node:path';
import { userError } from '../../core/user-error';
import { writeWorkingFile } from '../../core/working-folder';
import { isEncryptedFile } from '../encryption/encrypted-container';
import { ensureLocal } from '../folders';
import { replaceRecordingFile } from '../storage';
import {
  AAC_SOUND,
  diagnosticText,
  type FfmpegRun,
  ffmpegBin,
  inputFile,
  isFile,
  isKnownSound,
  type MediaProbe,
  PICTURE_FROM_START,
  parseFfmpegProbe,
  spawnFfmpegAsync,
  usualColours,
  WITH_DATE,
  wholeFile,
} from './ffmpeg';
import { probeDurationMs, probeHeaderDurationMs, readingLimitMs, verifyFfmpegOutput } from './media-duration';

export * from './ffmpeg';
export { chooseDurationMs, probeDurationMs, probeHeaderDurationMs, verifyFfmpegOutput } from './media-duration';
export * from './thumbnails';

const PROBE_LIMIT_MS = 15_000;
const REMUX_LIMIT_MS = 120_000;
/** Sound is encoded at least this many times faster than it plays. */
const SLOWEST_SOUND = 10;
/** `soundMs` is the length of the sound that is encoded at the same time. */
export const remuxLimitMs = (source: string, soundMs = 0) =>
  REMUX_LIMIT_MS + readingLimitMs(source) + soundMs / SLOWEST_SOUND;
/** Encoding may take this many times as long as the film plays. A small laptop needs five times as long for 4K. */
const SLOWEST_PICTURE = 10;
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

const describe = (program: string, source: string) =>
  spawnFfmpegAsync(program, ['-hide_banner', ...inputFile(source)], PROBE_LIMIT_MS);

/** Returns the codecs in a file. */
export async function probeMedia(program: string, source: string): Promise<MediaProbe> {
  return parseFfmpegProbe(diagnosticText(await describe(program, source)));
}

type Making = {
  /** Stops the work early. */
  signal?: AbortSignal;
  /** The length of the source, if the caller has measured it. */
  sourceMs?: number;
};

/** Copies the streams into a new file that has a duration in its header. */
export async function remuxForSeek(source: string, destination?: string, making: Making = {}): Promise<MediaOutcome> {
  const from = resolve(source);
  const program = ffmpegBin();
  const to = destination ? resolve(destination) : `${from}.seek${extname(from) || '.webm'}`;
  if (!program || !isFile(from) || to === from) return { ok: false, path: source };
  ensureLocal(to);
  // If the program has crashed, its FFmpeg may still be writing to a file with this name.
  remove(to);
  const indexFirst = extname(to).toLowerCase() === '.mp4' ? ['-movflags', '+faststart'] : [];
  const parameters = ['-y', '-fflags', '+genpts', ...wholeFile(from), '-c', 'copy', ...indexFirst, to];
  const sourceMs = making.sourceMs ?? (await probeDurationMs(from));
  const run = await spawnFfmpegAsync(program, parameters, remuxLimitMs(from), making.signal);
  return (await verifyFfmpegOutput(to, run, sourceMs)) ? { ok: true, path: to } : { ok: false, path: source };
}

/**
 * Prepares an MP4 for sharing: converts its picture and sound, if necessary, to formats that every program can play. A
 * picture in H.264 is copied. If this fails, the file stays as it was.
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
  const streams = ['-c:v', 'copy', ...PICTURE_FROM_START, ...AAC_SOUND, '-movflags', '+faststart'];
  const parameters = ['-y', ...inputFile(film), ...WITH_DATE, ...streams, made];
  const run = await spawnFfmpegAsync(program, parameters, remuxLimitMs(film, sourceMs), signal);
  if (await verifyFfmpegOutput(made, run, sourceMs)) renameSync(made, film);
}

/** Matches the name of each note about the place in FFmpeg's description of a film. */
const PLACE = /^\s+((?:[\w.-]+\.)?location[^\s:=]*)\s*:/gim;

/**
 * Removes from a copy for others where the film was made. Many phones write that into their films, and nothing shows
 * it. FFmpeg doesn't describe every such note, but only copies those that it knows. So an MP4 of another program is
 * always copied.
 */
export async function removePlace(film: string, signal?: AbortSignal): Promise<void> {
  const program = ffmpegBin();
  if (!program) return;
  const description = diagnosticText(await describe(program, film));
  const notes = [...description.matchAll(PLACE)].map(([, name]) => `${name}=`);
  const isMp4 = /^Input #0, mov/m.test(description);
  const isOwnFile = !isMp4 || /^\s+encoder\s*: Lavf/m.test(description);
  if (!notes.length && isOwnFile) return;
  const made = `${film}.plain${extname(film)}`;
  writeWorkingFile(made, '');
  const sourceMs = await probeDurationMs(film);
  const notesLeft = [...WITH_DATE, ...notes.flatMap((note) => ['-metadata', note, '-metadata:s', note])];
  // By default, FFmpeg copies only one sound. It can't copy those that it doesn't know.
  const sounds = [...description.matchAll(/Stream #(0:\d+).*: Audio: (?!none)/g)].map(([, sound = '']) => sound);
  const streams = ['0:v:0?', ...sounds, '0:s:0?'].flatMap((stream) => ['-map', stream]);
  // FFmpeg refuses HEVC in an `.m4v`, and doesn't know the extensions of some phones.
  const format = isMp4 && !/\.(?:mp4|mov|m4a|3gp)$/i.test(film) ? ['-f', 'mov'] : [];
  const output = ['-c', 'copy', '-movflags', '+faststart', ...format, made];
  const parameters = ['-y', ...inputFile(film), ...notesLeft, ...streams, ...output];
  const run = await spawnFfmpegAsync(program, parameters, remuxLimitMs(film), signal);
  if (await verifyFfmpegOutput(made, run, sourceMs)) renameSync(made, film);
  else if (notes.length) {
    signal?.throwIfAborted();
    const reason = 'This video says where it was made, and Tavlo could not remove that.';
    throw userError('PLACE_STAYS', `${reason} There may not be enough disk space.`);
  }
}

/** Encodes to H.264 and AAC. */
export async function transcodeToMp4(source: string, destination: string, making: Making = {}): Promise<MediaOutcome> {
  const program = ffmpegBin();
  if (!program) return { ok: false, path: destination };
  ensureLocal(destination);
  const working = `${destination}.part.mp4`;
  remove(working);
  const probe = await probeMedia(program, source);
  const video = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '20', '-pix_fmt', 'yuv420p', ...PICTURE_FROM_START];
  const audio = probe.hasAudio ? AAC_SOUND : ['-an'];
  const parametersWith = (added: string[]) => [
    ...['-y', ...wholeFile(source), ...WITH_DATE, ...added, ...video],
    ...['-movflags', '+faststart', ...audio, working],
  ];
  const sourceMs = making.sourceMs ?? (await probeDurationMs(source));
  const run = await encodeH264(program, parametersWith, probe, { sourceMs, signal: making.signal });
  if (!(await verifyFfmpegOutput(working, run, sourceMs))) return { ok: false, path: source };
  renameSync(working, destination);
  return { ok: true, path: destination, method: 'encode' };
}

/**
 * Lets frames keep their own times. Otherwise FFmpeg moves them to multiples of the average time between frames, and
 * drops some. Recordings have their times in milliseconds, so FFmpeg would also mark them as films with a thousand frames
 * a second, and Windows plays H.264 only up to level 5.1.
 */
const OWN_TIMES = ['-enc_time_base:v', '1:90000', '-x264-params', 'fps=30'];

/**
 * Encodes each frame at its own time. Otherwise a film with irregular frames would get up to a thousand a second. If
 * libx264 refuses an odd width or height, which captured windows often have, crops the picture by a pixel and encodes
 * it again. `parametersWith` places the added arguments before those of the encoder.
 */
export async function encodeH264(
  program: string,
  parametersWith: (added: string[]) => string[],
  probe: MediaProbe,
  { sourceMs = 0, signal }: Making,
): Promise<FfmpegRun> {
  const fromHdr = await usualColours(program, probe);
  const filters = fromHdr ? [fromHdr] : [];
  // Converting colours can take longer than encoding.
  const limitMs = (ENCODE_LIMIT_MS + SLOWEST_PICTURE * sourceMs) * (fromHdr ? 3 : 1);
  let added = ['-fps_mode', 'vfr', ...OWN_TIMES];
  const encode = () => {
    const filtered = filters.length ? ['-vf', filters.join()] : [];
    return spawnFfmpegAsync(program, parametersWith([...added, ...filtered]), limitMs, signal);
  };
  let run = await encode();
  // Before FFmpeg 5.1 this option was called `-vsync`, a name that version 9 no longer accepts.
  if (diagnosticText(run).includes("Unrecognized option 'fps_mode'")) {
    added = ['-vsync', 'vfr', ...OWN_TIMES];
    run = await encode();
  }
  if (run.status === 0 || !diagnosticText(run).includes('not divisible by 2')) return run;
  filters.push('crop=trunc(iw/2)*2:trunc(ih/2)*2');
  return encode();
}

/**
 * Makes an MP4 for the library. Copies the streams if that gives a file with a duration, and encodes them otherwise.
 */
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
 * Adds a duration to the header of a recording, in place. If the recording only fits into an MP4, it moves to
 * `<file>.mp4`, so the caller has to continue with the returned `path`.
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
  if (!(await replaceRecordingFile(file, remuxed.path, path))) return failed;
  return same.ok ? { ok: true, path } : { ok: true, path, mime: 'video/mp4' };
}

const remove = (path: string) => rmSync(path, { force: true });
