import { createHash, randomUUID } from 'node:crypto';
import { lstatSync, mkdirSync, rmdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

const RUN = randomUUID();
/** Used until `setWorkingFolders` is called, and in tests. */
let runs = join(tmpdir(), 'tavlo-runs');
let lent = join(runs, 'lent');
let earlier: string[] = [];

/** Earlier versions kept such files here, and a killed run may have left some. */
const EARLIER_FOLDERS = ['share-whatsapp', 'share-ai', 'transcribing'];
const EARLIER_COPIES = /^(?:share|phone-plain|whisper|live-diarize|posted|tavlo-phone|tavlo-cloud)-/;

/** Sets the places for working files. Called once at startup. Other programs can read the folder `forOthers`. */
export function setWorkingFolders(userData: string, forOthers = userData): void {
  runs = join(userData, 'work');
  // Another copy of Tavlo with its own data uses the same folder for other programs.
  const mark = createHash('sha256').update(userData).digest('hex').slice(0, 8);
  lent = forOthers === userData ? join(userData, 'lent') : join(forOthers, 'Tavlo to share', mark);
  earlier = EARLIER_FOLDERS.map((name) => join(userData, name));
}

/**
 * Returns the folder for large temporary files: copies to share, files from a window or a phone, sound that is being
 * transcribed. Most of them are plain copies of encrypted files, so they lie in the user's own data: other users can
 * read the system's temporary folder, which is often kept in memory, too. Nothing here outlives this run.
 */
export function workingFolder(...names: string[]): string {
  const folder = join(runs, RUN, ...names);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/**
 * Returns a folder for files of a recording that another program will read, such as a video on the clipboard. Other
 * programs of this user can read them, but no other user can.
 */
export function exchangeFolder(fileId: string, ...names: string[]): string {
  try {
    const own = join(lent, RUN);
    const folder = join(own, fileId, ...names);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    if ((statSync(own).mode & 0o077) === 0) return folder;
    // This disk has no permissions for files.
    rmSync(own, { recursive: true, force: true });
  } catch (error) {
    console.warn('tavlo: the folder for other programs', error);
  }
  return workingFolder('lent', fileId, ...names);
}

/**
 * Removes the files that were lent of one recording, or of all. No plain copy may outlive its recording or stay for the
 * next account. Empty folders among the user's downloads are removed, too.
 */
export function removeExchangeFiles(...names: string[]): void {
  try {
    for (const folder of [join(runs, RUN, 'lent'), join(lent, RUN)]) {
      rmSync(join(folder, ...names), { recursive: true, force: true });
    }
  } catch (error) {
    // Windows doesn't delete a file that another program has open. The next start removes it.
    console.error('tavlo: files for other programs', error);
  }
  removeEmptyLent(...names.slice(0, -1));
}

/** Removes all files of this run. Called at the very end of the program, where nothing can be awaited. */
export function removeWorkingFiles(): void {
  for (const folder of [runs, lent]) rmSync(join(folder, RUN), { recursive: true, force: true });
  removeEmptyLent();
}

/** Removes empty folders, so that the user doesn't find any of ours. */
function removeEmptyLent(...within: string[]): void {
  for (const folder of [join(lent, RUN, ...within), join(lent, RUN), lent, dirname(lent)]) {
    try {
      rmdirSync(folder);
    } catch {
      // It doesn't exist, or isn't empty: another copy of Tavlo may use it.
    }
  }
}

/** Removes what killed runs have left. That can be many gigabytes, so startup doesn't wait for it. */
export async function removeStaleWorkingFiles(): Promise<void> {
  const left: string[] = [];
  for (const folder of [runs, lent]) {
    for (const name of await namesIn(folder)) if (name !== RUN) left.push(join(folder, name));
  }
  for (const folder of earlierWorkingFolders()) {
    for (const name of await namesIn(folder)) if (EARLIER_COPIES.test(name)) left.push(join(folder, name));
  }
  for (const path of [...left, ...earlier]) {
    await rm(path, { recursive: true, force: true }).catch((error) =>
      console.warn('tavlo: left by a killed run', error),
    );
  }
  removeEmptyLent();
}

const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);

/**
 * Returns the folders in which captures of earlier versions may still lie. They are in the system's temporary folder,
 * where another user may have created folders with the same names.
 */
export function earlierWorkingFolders(): string[] {
  const user = process.getuid?.();
  const places = ['tavlo', `tavlo-${user}`].map((name) => join(tmpdir(), name));
  return places.filter((path) => {
    const found = lstatSync(path, { throwIfNoEntry: false });
    return found?.isDirectory() && (user === undefined || found.uid === user);
  });
}

/** Writes a working file that only the user can read. Replaces an old file, and doesn't follow a link there. */
export function writeWorkingFile(path: string, content: string | Uint8Array): void {
  rmSync(path, { force: true });
  writeFileSync(path, content, { flag: 'wx', mode: 0o600 });
}
