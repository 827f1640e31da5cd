import { existsSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isEncryptedFile } from '../encryption/encrypted-container';
import { ensureLocal, type LibraryPlace, localFile, objectKey } from '../folders';
import { localFileId } from '../scanned-names';
import { ffmpegBin, inputFile, isFilledFile, spawnFfmpegAsync } from './ffmpeg';

const THUMB_LIMIT_MS = 12_000;

/** Object key and absolute path of a thumbnail, both empty when there is none. */
type ThumbRef = { key: string; path: string };

/** A moment into the recording, when the first picture is no longer black; a shorter one gives its first picture. */
function attempts(media: string, destination: string): string[][] {
  // "-update" because a percent sign in the name would otherwise number the picture.
  const onePicture = [...inputFile(media), '-frames:v', '1', '-update', '1', '-q:v', '4', destination];
  return [
    ['-y', '-ss', '0.4', ...onePicture],
    ['-y', ...onePicture],
  ];
}

/** Writes a picture of a recording. Never fails: a recording does without one, as in a library that is only read. */
export async function extractThumb(media: string, destination: string): Promise<boolean> {
  const program = isFilledFile(media) && !isEncryptedFile(media) ? ffmpegBin() : '';
  if (!program) return false;
  // Whoever finds a file of the final name takes it for a whole picture. That name can be as long as a name may be.
  const working = join(dirname(destination), `.${localFileId(basename(destination))}.jpg`);
  try {
    ensureLocal(destination);
    for (const parameters of attempts(media, working)) {
      const { status } = await spawnFfmpegAsync(program, parameters, THUMB_LIMIT_MS);
      // A damaged recording can give a good picture and an error. Only a run that was cut off leaves half a picture.
      if (status === null || !isFilledFile(working)) continue;
      // Two can make the picture of a recording at once, and the first one is encrypted already.
      if (isEncryptedFile(destination)) rmSync(working, { force: true });
      else renameSync(working, destination);
      return true;
    }
  } catch (error) {
    console.warn('tavlo: a recording has no preview picture', error);
  }
  rmSync(working, { force: true });
  return false;
}

/** The thumbnail that belongs to the name of a recording of ours, made if it is missing. */
export async function ensureVideoThumb(settings: LibraryPlace, media: string, stem: string): Promise<ThumbRef> {
  const key = objectKey('thumbs', stem, 'jpg');
  const path = localFile(settings, key);
  const isThere = path !== null && (existsSync(path) || (await extractThumb(media, path)));
  return isThere ? { key, path } : { key: '', path: '' };
}
