import { existsSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isEncryptedFile } from '../encryption/encrypted-container';
import { ensureLocal, type LibraryPlace, localFile, objectKey } from '../folders';
import { localFileId } from '../scanned-names';
import { ffmpegBin, inputFile, isFilledFile, spawnFfmpegAsync } from './ffmpeg';

const THUMB_LIMIT_MS = 12_000;

/** The object key and absolute path of a thumbnail. Both are empty if there is none. */
type ThumbRef = { key: string; path: string };

/**
 * First tries a moment after the start, when the picture is no longer black. If the recording is shorter, takes its
 * first frame.
 */
function attempts(media: string, destination: string): string[][] {
  // Without `-update`, FFmpeg would take a percent sign in the name for the number of a frame.
  const onePicture = [...inputFile(media), '-frames:v', '1', '-update', '1', '-q:v', '4', destination];
  return [
    ['-y', '-ss', '0.4', ...onePicture],
    ['-y', ...onePicture],
  ];
}

/**
 * Writes a preview picture of a recording. Never throws: a recording can do without one, for example in a read-only
 * library.
 */
export async function extractThumb(media: string, destination: string): Promise<boolean> {
  const program = isFilledFile(media) && !isEncryptedFile(media) ? ffmpegBin() : '';
  if (!program) return false;
  // Use a temporary name, because a file with the final one counts as complete. It is short, as the final one may have
  // the maximum length.
  const working = join(dirname(destination), `.${localFileId(basename(destination))}.jpg`);
  try {
    ensureLocal(destination);
    for (const parameters of attempts(media, working)) {
      const { status } = await spawnFfmpegAsync(program, parameters, THUMB_LIMIT_MS);
      // FFmpeg can make a good picture of a damaged recording and still report an error. Only a run that was
      // interrupted leaves half a picture.
      if (status === null || !isFilledFile(working)) continue;
      // If the recording was deleted meanwhile, nothing would ever delete its picture.
      if (!existsSync(media)) break;
      // Two runs can make the picture at once, and the other one may have encrypted it already.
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

/** Returns the thumbnail for the name of one of our recordings. Makes it if it is missing. */
export async function ensureVideoThumb(settings: LibraryPlace, media: string, stem: string): Promise<ThumbRef> {
  const key = objectKey('thumbs', stem, 'jpg');
  const path = localFile(settings, key);
  const isThere = path !== null && (existsSync(path) || (await extractThumb(media, path)));
  return isThere ? { key, path } : { key: '', path: '' };
}
