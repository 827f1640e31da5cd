import { randomUUID } from 'node:crypto';
import { rename, rm, stat } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';
import { codeOf, userError } from '../core/user-error';
import { workingFolder } from '../core/working-folder';
import type { RowToShare } from '../library/current-export';
import { ensureKnownStreams, ffmpegBin, probeMedia } from '../library/media/media-tools';
import { ensureMp4ForShare } from '../library/media/share-size';
import { meetingMediaIn } from '../library/meeting-folders';
import { fileOf } from '../library/recording-file';
import type { RecordingRow } from '../library/recording-view';
import { safeFileId } from '../library/safe-file-id';
import { copyOut, type PlaybackTarget, playbackTarget, type StorageSettings } from '../library/storage';

export type PlainCopy = { path: string; size: number; extension: string };

type SharedPart = 'export' | 'video';

const notHere = (cause?: unknown) => userError('NOT_ON_THIS_DEVICE', 'This recording file is not on this PC.', cause);

/** What others get of a recording. Where that is the export, what was filmed never stands in for it. */
export const sharedPart = (settings: StorageSettings, row: RowToShare): SharedPart =>
  row.hasCurrentExport && fileOf(settings, row, 'export') ? 'export' : 'video';

/** A file of a recording, where it lies now. The path is empty for a file that is still online, from earlier versions. */
export async function findShared(
  settings: StorageSettings,
  row: RecordingRow & Pick<RowToShare, 'again'>,
  part: SharedPart,
) {
  async function findAgain() {
    const latest = await row.again();
    return latest && playbackTarget(settings, latest, part);
  }
  const target = (await playbackTarget(settings, row, part)) ?? (await findAgain());
  if (!target) throw notHere();
  const path = target.kind === 'file' ? target.path : '';
  return {
    path,
    extension: extname(path || row[`${part}_key`] || ''),
    copyTo: (destination: string, signal?: AbortSignal) => copyShared(target, findAgain, destination, signal),
  };
}

/** The film or the sound of a meeting, in the same way. */
export function meetingMedia(path: string) {
  const fileAt = (path: string): PlaybackTarget => ({ kind: 'file', path });
  async function findAgain() {
    const latest = path && meetingMediaIn(dirname(path));
    return latest ? fileAt(latest) : null;
  }
  return {
    extension: extname(path),
    copyTo: (destination: string, signal?: AbortSignal) => copyShared(fileAt(path), findAgain, destination, signal),
  };
}

/**
 * Writes it to a place where only the user can read it, in plain form and as every program plays it. Just when people
 * share a new recording, the library makes an MP4 of it: what was found a moment ago can be gone.
 */
async function copyShared(
  target: PlaybackTarget,
  findAgain: () => Promise<PlaybackTarget | null>,
  destination: string,
  signal?: AbortSignal,
): Promise<void> {
  try {
    await copyOut(target, destination).catch(async (error) => {
      const latest = codeOf(error) === 'ENOENT' ? await findAgain() : null;
      if (!latest) throw error;
      await copyOut(latest, destination);
    });
  } catch (error) {
    if (codeOf(error) === 'ENOENT') throw notHere(error);
    if (codeOf(error) !== 'ENOSPC') throw error;
    throw userError('DISK_FULL', 'There is not enough free disk space to prepare this recording.', error);
  }
  signal?.throwIfAborted();
  await ensureKnownStreams(destination, signal);
  signal?.throwIfAborted();
}

/** As MP4, which every program plays. What can't be converted goes as it is. */
export async function asMp4(film: string, made: string, signal?: AbortSignal): Promise<string> {
  try {
    return await ensureMp4ForShare(film, made, { split: false, whole: true, signal });
  } catch (error) {
    signal?.throwIfAborted();
    console.warn('tavlo: a recording is shared as it is', error);
    return film;
  }
}

/**
 * An MP4 without a picture, as of a capture for AI and of most meetings, goes out as a sound: some programs show a black
 * film for it, and others refuse it. Answers where the file lies then.
 */
export async function asSoundAlone(mp4: string): Promise<string> {
  const { hasAudio, video } = await probeMedia(ffmpegBin(), mp4);
  if (video || !hasAudio) return mp4;
  const sound = mp4.replace(/\.mp4$/i, '.m4a');
  await rename(mp4, sound);
  return sound;
}

/** The sound of a meeting from a phone is called so, whatever it is. */
async function isWavByNameAlone(path: string): Promise<boolean> {
  if (extname(path) !== '.wav') return false;
  const { audio } = await probeMedia(ffmpegBin(), path);
  return !audio.startsWith('pcm');
}

/** Lends a recording's file in plain form, as others are to get it. It is gone afterwards. */
export async function withPlainCopy<Result>(
  settings: StorageSettings,
  row: RowToShare,
  signal: AbortSignal,
  use: (copy: PlainCopy) => Promise<Result>,
): Promise<Result> {
  return withPlain(row.id, await findShared(settings, row, sharedPart(settings, row)), signal, use);
}

/** The same for whatever can be shared. */
export async function withPlain<Result>(
  id: string,
  { extension, copyTo }: ReturnType<typeof meetingMedia>,
  signal: AbortSignal,
  use: (copy: PlainCopy) => Promise<Result>,
): Promise<Result> {
  const name = join(workingFolder(), `share-${safeFileId(id)}-${randomUUID()}`);
  const copy = name + (extension || '.mp4');
  const made = `${name}.mp4`;
  const sound = `${name}.m4a`;
  try {
    await copyTo(copy, signal);
    if ((await stat(copy)).size === 0) throw userError('EMPTY_FILE', 'The video file is empty.');
    // A recording is a WebM until the library has converted it, and people share it before.
    const isReady = extname(copy) !== '.webm' && !(await isWavByNameAlone(copy));
    let path = isReady ? copy : await asMp4(copy, made, signal);
    if (extname(path).toLowerCase() === '.mp4') path = await asSoundAlone(path);
    const { size } = await stat(path);
    return await use({ path, size, extension: extname(path) });
  } finally {
    await Promise.all([copy, made, sound].map((path) => rm(path, { force: true })));
  }
}
