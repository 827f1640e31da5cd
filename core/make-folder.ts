import { mkdirSync, readdirSync, statSync } from 'node:fs';
import { dirname } from 'node:path';

/** The mode of folders that only the user may read. */
export const PRIVATE = 0o700;

/**
 * Creates a folder and its parents. Node's recursive `mkdir` never returns if a folder exists but nothing can be
 * created in it, like the mount point of a network drive that is disconnected.
 */
export function makeFolder(path: string, mode?: number): void {
  if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) return;
  const parent = dirname(path);
  if (parent !== path) makeFolder(parent);
  mkdirSync(path, { mode });
}

/**
 * Whether a folder that existed before seems to be on a disconnected drive, whose mount point is empty. Anything stored
 * there would disappear as soon as the drive is connected again.
 */
export function isDriveAway(path: string): boolean {
  let place = path;
  while (!statSync(place, { throwIfNoEntry: false }) && dirname(place) !== place) place = dirname(place);
  try {
    return place !== path && readdirSync(place).length === 0;
  } catch {
    return false; // the folder of all homes, which users may not be allowed to list
  }
}

/** Creates a folder that existed before, unless its drive is disconnected. */
export function makeFolderAgain(path: string, mode?: number): void {
  if (isDriveAway(path)) throw new Error(`The drive of ${path} may be away.`);
  makeFolder(path, mode);
}
