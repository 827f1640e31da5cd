import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { makeFolder } from '../core/make-folder';
import { type LibraryPlace, meetingsFolder } from '../library/folders';
import { cleanTitle, displayTitle, freeBaseName } from '../library/naming';
import { requireLibraryFolder } from '../library/storage';

/** Where the files of a meeting lie, and what they are called. */

export const TRANSCRIPT = 'transcript.txt';
/** What was written down during the meeting. */
export const DRAFT = 'live-transcript-draft.txt';
export const NOTES = 'notes.md';
export const SUMMARY = 'summary.md';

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

/** A place for a new meeting. The folder is made with the first file that goes into it. */
export function meetingFolderName(
  library: LibraryPlace,
  title: string,
  isPromised: (folder: string) => boolean = () => false,
): { title: string; folder: string } {
  const place = meetingsFolder(library);
  const isTaken = (name: string) => existsSync(join(place, name)) || isPromised(join(place, name));
  const usable = usableTitle(title);
  return { title: usable, folder: join(place, freeBaseName(usable, isTaken)) };
}

/** Makes the folder of a meeting, and fails where the drive of its library is away. */
export function ensureMeetingFolder(folder: string): void {
  if (existsSync(folder)) return;
  requireLibraryFolder({ localBucket: dirname(dirname(folder)) });
  makeFolder(folder);
}
