import { mkdirSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { isEncryptedFile } from '../encryption/encrypted-container';
import { type LibraryPlace, localFile } from '../folders';
import type { Sidecar } from '../sidecar';
import { type FfmpegRun, ffmpegBin, isFilledFile, spawnFfmpeg, spawnFfmpegAsync } from './ffmpeg';

const THUMB_LIMIT_MS = 12_000;

/** Object key and absolute path of a thumbnail, both empty when there is none. */
export type ThumbRef = { key: string; path: string };

const NO_THUMB: ThumbRef = { key: '', path: '' };

type KnownThumb = Pick<Sidecar, 'thumb_key' | 'thumb_path'> | null;

/** A moment into the recording, when the first picture is no longer black; a shorter one gives its first picture. */
function attempts(media: string, destination: string): string[][] {
  // "-update" because a percent sign in the name would otherwise number the picture.
  const onePicture = ['-i', media, '-frames:v', '1', '-update', '1', '-q:v', '4', destination];
  return [
    ['-y', '-ss', '0.4', ...onePicture],
    ['-y', ...onePicture],
  ];
}

/** Writes a picture of a recording; blocks for up to 24 s. */
export function extractThumb(media: string, destination: string): boolean {
  const program = prepare(media, destination);
  return (
    program !== '' &&
    attempts(media, destination).some((parameters) =>
      succeeded(spawnFfmpeg(program, parameters, THUMB_LIMIT_MS), destination),
    )
  );
}

/** The same through a child process. */
export async function extractThumbAsync(media: string, destination: string): Promise<boolean> {
  const program = prepare(media, destination);
  if (!program) return false;
  for (const parameters of attempts(media, destination)) {
    if (succeeded(await spawnFfmpegAsync(program, parameters, THUMB_LIMIT_MS), destination)) return true;
  }
  return false;
}

function prepare(media: string, destination: string): string {
  const program = isFilledFile(media) && !isEncryptedFile(media) ? ffmpegBin() : '';
  if (program) mkdirSync(dirname(destination), { recursive: true });
  return program;
}

function succeeded({ status }: FfmpegRun, destination: string): boolean {
  // A damaged recording can give a good picture and an error. Only a run that was cut off leaves half a picture.
  if (status !== null && isFilledFile(destination)) return true;
  rmSync(destination, { force: true });
  return false;
}

/** The thumbnail of a recording: what its side file names, what lies in the library under its name, or a new one. */
export function resolveThumb(settings: LibraryPlace, media: string, stem: string, sidecar: KnownThumb): ThumbRef {
  const { found, missing } = findThumb(settings, stem, sidecar);
  if (found) return found;
  return missing?.path && extractThumb(media, missing.path) ? missing : NO_THUMB;
}

/** The same through a child process. */
export async function resolveThumbAsync(
  settings: LibraryPlace,
  media: string,
  stem: string,
  sidecar: KnownThumb,
): Promise<ThumbRef> {
  const { found, missing } = findThumb(settings, stem, sidecar);
  if (found) return found;
  return missing?.path && (await extractThumbAsync(media, missing.path)) ? missing : NO_THUMB;
}

export function ensureVideoThumb(settings: LibraryPlace, media: string, stem: string): ThumbRef {
  return resolveThumb(settings, media, stem, null);
}

/** Only what exists already. */
export function knownThumb(settings: LibraryPlace, stem: string, sidecar: KnownThumb): ThumbRef {
  return findThumb(settings, stem, sidecar).found ?? NO_THUMB;
}

/** The thumbnail that exists, else where a new one belongs. */
function findThumb(
  settings: LibraryPlace,
  stem: string,
  sidecar: KnownThumb,
): { found?: ThumbRef; missing?: ThumbRef } {
  const ownKey = `thumbs/${stem}.jpg`;
  // Anything can stand in a file beside a recording.
  const [knownKey, knownPath] = [sidecar?.thumb_key, sidecar?.thumb_path].map((value) =>
    typeof value === 'string' ? value : '',
  );
  if (knownPath && isFilledFile(knownPath)) return { found: { key: knownKey || ownKey, path: knownPath } };
  for (const key of [knownKey, ownKey]) {
    const path = localFile(settings, key);
    if (key && path && isFilledFile(path)) return { found: { key, path } };
  }
  return { missing: { key: ownKey, path: localFile(settings, ownKey) ?? '' } };
}
