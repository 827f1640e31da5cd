import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { makeFolder } from '../core/make-folder';
import { type LibraryPlace, makeNamedFolder, meetingsFolder } from '../library/folders';
import { cleanTitle, displayTitle } from '../library/naming';
import { requireLibraryFolder } from '../library/storage';

/** Where the files of a meeting lie. */

/** Some events are called "???", which gives no folder a name. That must not cost a recording. */
export function usableTitle(title: string | undefined): string {
  if (!title) return 'Meeting';
  const shown = displayTitle(title);
  try {
    cleanTitle(shown);
    return shown;
  } catch {
    return 'Meeting';
  }
}

/** Makes the folder of a new meeting, in the library that is in use now. */
export function newMeetingFolder(library: LibraryPlace, title: string, startedAt?: Date) {
  requireLibraryFolder(library);
  const usable = usableTitle(title);
  return { title: usable, folder: makeNamedFolder(meetingsFolder(library), usable, startedAt) };
}

/** Fails where the drive of a meeting's library is away. */
export const requireMeetingDrive = (folder: string): void =>
  requireLibraryFolder({ localBucket: dirname(dirname(folder)) });

/** Makes the folder of a meeting again. */
export function ensureMeetingFolder(folder: string): void {
  if (existsSync(folder)) return;
  requireMeetingDrive(folder);
  makeFolder(folder);
}
