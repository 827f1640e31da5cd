import { chmodSync, lstatSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { userError } from './user-error';

/**
 * The folder for working files of the main process: `tavlo` in the system's temporary folder, which every user of the
 * machine can write to. If somebody else already holds that name, ours carries the user's id; if they hold that one too,
 * it lies in the user's home, where nobody else can make folders. Never empty it: captures in progress lie there.
 */
export function workingFolder(temporaryFolder = tmpdir()): string {
  const shared = join(temporaryFolder, 'tavlo');
  if (isOurs(shared)) return shared;
  const own = join(temporaryFolder, `tavlo-${process.getuid?.() ?? userInfo().username}`);
  if (isOurs(own)) return own;
  const caches = process.env.XDG_CACHE_HOME || join(homedir(), '.cache');
  mkdirSync(caches, { recursive: true, mode: 0o700 });
  const atHome = join(caches, `tavlo${temporaryFolder.replaceAll(/[^\w]+/g, '-')}`);
  if (isOurs(atHome)) return atHome;
  throw userError('WORKING_FOLDER_UNSAFE', `Tavlo cannot use the temporary folder ${own}: it belongs to another user.`);
}

/** Writes a whole working file, for the user only. A stale file goes first, and a link in its place is not followed. */
export function writeWorkingFile(path: string, content: string | Uint8Array): void {
  rmSync(path, { force: true });
  writeFileSync(path, content, { flag: 'wx', mode: 0o600 });
}

/** Creates the folder if needed. A link, a file or another user's folder is not ours. */
function isOurs(folder: string): boolean {
  try {
    mkdirSync(folder, { mode: 0o700 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  const found = lstatSync(folder);
  if (!found.isDirectory()) return false;
  const user = process.getuid?.();
  if (user === undefined) return true;
  if (found.uid !== user) return false;
  if ((found.mode & 0o077) !== 0) chmodSync(folder, 0o700);
  return true;
}
