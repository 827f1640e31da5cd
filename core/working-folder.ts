import { randomUUID } from 'node:crypto';
import { lstatSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const RUN = randomUUID();
/** Until the program says where its data lie, as in tests. */
let runs = join(tmpdir(), 'tavlo-runs');
let earlier: string[] = [];

/** Earlier versions kept such files here, and a killed one can have left some. */
const EARLIER_FOLDERS = ['share-whatsapp', 'share-ai', 'transcribing'];
const EARLIER_COPIES = /^(?:share|phone-plain|whisper|live-diarize|posted|tavlo-phone|tavlo-cloud)-/;

/** Said once, before anybody works. */
export function workIn(userData: string): void {
  runs = join(userData, 'work');
  earlier = EARLIER_FOLDERS.map((name) => join(userData, name));
}

/**
 * The one place for large files that are needed for a while only: copies to share, what arrives from a window or a phone,
 * sound that is written down. Most are plain copies of what is encrypted. They lie in the user's own data, for the
 * system's temporary folder is open to others and often kept in memory. Nothing here outlives the run of the program.
 */
export function workingFolder(...names: string[]): string {
  const folder = join(runs, RUN, ...names);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** At the end, which waits for nobody. */
export function removeWork(): void {
  rmSync(join(runs, RUN), { recursive: true, force: true });
}

/** What killed runs have left. It can be many gigabytes, so the start doesn't wait for it. */
export async function removeEarlierWork(): Promise<void> {
  const left = (await namesIn(runs)).filter((name) => name !== RUN).map((name) => join(runs, name));
  for (const folder of earlierWorkingFolders()) {
    for (const name of await namesIn(folder)) if (EARLIER_COPIES.test(name)) left.push(join(folder, name));
  }
  for (const path of [...left, ...earlier]) {
    await rm(path, { recursive: true, force: true }).catch((error) =>
      console.warn('tavlo: left by a killed run', error),
    );
  }
}

const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);

/** Where captures of earlier versions can still lie: in the temporary folder, where others may have taken our names. */
export function earlierWorkingFolders(): string[] {
  const user = process.getuid?.();
  const places = ['tavlo', `tavlo-${user}`].map((name) => join(tmpdir(), name));
  return places.filter((path) => {
    const found = lstatSync(path, { throwIfNoEntry: false });
    return found?.isDirectory() && (user === undefined || found.uid === user);
  });
}

/** Writes a whole working file, for the user only. A stale file goes first, and a link in its place is not followed. */
export function writeWorkingFile(path: string, content: string | Uint8Array): void {
  rmSync(path, { force: true });
  writeFileSync(path, content, { flag: 'wx', mode: 0o600 });
}
