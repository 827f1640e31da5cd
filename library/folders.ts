import { mkdirSync, readdirSync, type Stats, statSync } from 'node:fs';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { makeFolder } from '../core/make-folder';
import { codeOf } from '../core/user-error';
import { freeBaseName } from './naming';

/** Tells where library files are: in the library folder of the account in use. */
export type LibraryPlace = { localBucket: string };

/** The library folders with which an object key can begin. */
type ObjectKind = 'videos' | 'thumbs' | 'voice' | 'exports';

/** Returns the key by which catalogue rows refer to a library file: `videos/<name>.mp4`. */
export function objectKey(kind: ObjectKind, name: string, extension: string): string {
  return `${kind}/${name}.${extension}`;
}

/**
 * Returns the path of a key's file. Null without a key or a library folder, and for a key that leads out of the
 * library.
 */
export function localFile({ localBucket }: LibraryPlace, key: string | null | undefined): string | null {
  const segments = (key ?? '').split('/').filter(Boolean);
  if (!localBucket || segments.length === 0) return null;
  const path = join(localBucket, ...segments);
  return liesBelow(localBucket, path) ? path : null;
}

/**
 * Whether a path is below a folder, and not the folder itself. Nothing is below an empty path. Doesn't follow links.
 */
export function liesBelow(folder: string, path: string): boolean {
  const way = folder && relative(folder, path);
  return way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Whether a path is a folder itself or below it. */
export function isInside(root: string, path: string): boolean {
  return root !== '' && (resolve(root) === resolve(path) || liesBelow(root, path));
}

/** The folder that has one folder for each meeting. */
export const meetingsFolder = ({ localBucket }: LibraryPlace) => join(localBucket, 'Meetings');

/** The folder that has one folder for each capture for AI. */
export const aiRecordingsFolder = ({ localBucket }: LibraryPlace) => join(localBucket, 'AI');

/** Creates the folder of a file. */
export function ensureLocal(path: string): void {
  makeFolder(dirname(path));
}

/**
 * Creates a new folder named after a title. Other computers may use the same library, so a name is only taken by
 * creating its folder.
 */
export function makeNamedFolder(place: string, title: string, at = new Date()): string {
  makeFolder(place);
  const isTaken = (name: string) => !isMadeNow(join(place, name));
  return join(
    place,
    freeBaseName(title, isTaken, () => at),
  );
}

function isMadeNow(folder: string): boolean {
  try {
    mkdirSync(folder);
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
}

/** Returns the names in a folder, or none if it can't be read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Returns undefined if the path doesn't exist or can't be accessed. */
export function statOf(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

/** Whether two paths lead to one file, which can have several names. */
export function isOneFile(one: string, other: string): boolean {
  try {
    // On some disks, the numbers of files are too large for a plain number.
    const [a, b] = [one, other].map((path) => statSync(path, { bigint: true }));
    return a?.ino === b?.ino && a?.dev === b?.dev;
  } catch {
    return false; // one of them isn't there
  }
}

const CONTENT_TYPES: [ending: RegExp, type: string][] = [
  [/\.mp4$/i, 'video/mp4'],
  [/\.webm$/i, 'video/webm'],
  [/\.jpe?g$/i, 'image/jpeg'],
  [/\.png$/i, 'image/png'],
  [/\.txt$/i, 'text/plain'],
];

export function contentType(key: string): string {
  return CONTENT_TYPES.find(([ending]) => ending.test(key))?.[1] ?? 'application/octet-stream';
}
