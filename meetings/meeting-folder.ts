import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { makeFolder } from '../core/make-folder';
import { type LibraryPlace, makeNamedFolder, meetingsFolder } from '../library/folders';
import { cleanTitle, displayTitle } from '../library/naming';
import { requireLibraryFolder } from '../library/storage';

/** Creates the folders of meetings. */

/**
 * Returns a title that can name a folder. Some events are called "???", and that must not keep a recording from being
 * saved.
 */
export function usableTitle(title: string | undefined): string {
  if (!title?.trim()) return 'Meeting';
  const shown = displayTitle(title);
  try {
    cleanTitle(shown);
    return shown;
  } catch {
    return 'Meeting';
  }
}

/** Creates the folder of a new meeting, in the library that is in use now. */
export function newMeetingFolder(library: LibraryPlace, title: string, startedAt?: Date) {
  requireLibraryFolder(library);
  const usable = usableTitle(title);
  return { title: usable, folder: makeNamedFolder(meetingsFolder(library), usable, startedAt) };
}

/** Throws if the drive of a meeting's library isn't connected. */
export const requireMeetingDrive = (folder: string): void =>
  requireLibraryFolder({ localBucket: dirname(dirname(folder)) });

/** Creates the folder of a meeting again if it is missing. */
export function ensureMeetingFolder(folder: string): void {
  if (existsSync(folder)) return;
  requireMeetingDrive(folder);
  makeFolder(folder);
}
