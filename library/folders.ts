import { mkdirSync, readdirSync, type Stats, statSync } from 'node:fs';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { makeFolder } from '../core/make-folder';
import { codeOf } from '../core/user-error';
import { freeBaseName } from './naming';

/** What finds library files: the bound account's library folder. */
export type LibraryPlace = { localBucket: string };

/** The folders of a library. Object keys begin with one of the first four. */
type ObjectKind = 'videos' | 'thumbs' | 'voice' | 'exports';

/** The key by which catalogue rows point at a library file: `videos/<name>.mp4`. */
export function objectKey(kind: ObjectKind, name: string, extension: string): string {
  return `${kind}/${name}.${extension}`;
}

/** Where a key's file lies; null without a key or a library folder, and for a key that leads out of the library. */
export function localFile({ localBucket }: LibraryPlace, key: string | null | undefined): string | null {
  const segments = (key ?? '').split('/').filter(Boolean);
  if (!localBucket || segments.length === 0) return null;
  const path = join(localBucket, ...segments);
  return liesBelow(localBucket, path) ? path : null;
}

/** Whether a path lies strictly inside a folder; one that is not set holds nothing. Links are not followed. */
export function liesBelow(folder: string, path: string): boolean {
  const way = folder && relative(folder, path);
  return way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** The same, or the folder itself. */
export function isInside(root: string, path: string): boolean {
  return root !== '' && (resolve(root) === resolve(path) || liesBelow(root, path));
}

/** One folder for each meeting. */
export const meetingsFolder = ({ localBucket }: LibraryPlace) => join(localBucket, 'Meetings');

/** One folder for each Capture-for-AI recording. */
export const aiRecordingsFolder = ({ localBucket }: LibraryPlace) => join(localBucket, 'AI');

/** Creates the folder of a file. */
export function ensureLocal(path: string): void {
  makeFolder(dirname(path));
}

/**
 * Makes a folder of its own for something new, named after its title. Other computers may use the same library: whoever
 * makes the folder has the name.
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

/** The names in a folder; none when it cannot be read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Undefined for what is not there or cannot be looked at. */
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
    // On some disks, the numbers of files are larger than a plain number can tell apart.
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
