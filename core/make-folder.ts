import { mkdirSync, readdirSync, statSync } from 'node:fs';
import { dirname } from 'node:path';

/** For what nobody but the user may read. */
export const PRIVATE = 0o700;

/**
 * Makes a folder with its parents. Node's own way never ends where a folder is there but nothing can be made in it, as
 * with the mount point of a network drive that is away.
 */
export function makeFolder(path: string, mode?: number): void {
  if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) return;
  const parent = dirname(path);
  if (parent !== path) makeFolder(parent);
  mkdirSync(path, { mode });
}

/**
 * Whether the place of a folder that was there before looks like the empty mount point of a drive: what is stored there
 * meanwhile vanishes as soon as the drive is back.
 */
export function isDriveAway(path: string): boolean {
  let place = path;
  while (!statSync(place, { throwIfNoEntry: false }) && dirname(place) !== place) place = dirname(place);
  try {
    return place !== path && readdirSync(place).length === 0;
  } catch {
    return false; // the folder of all homes, where nobody may see whose they are
  }
}

/** Makes a folder that was there before, unless its drive is away. */
export function makeFolderAgain(path: string, mode?: number): void {
  if (isDriveAway(path)) throw new Error(`The drive of ${path} may be away.`);
  makeFolder(path, mode);
}
