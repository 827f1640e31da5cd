import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { uptime } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { readJsonRecord } from '../../core/state-file';
import { codeOf } from '../../core/user-error';
import { earlierWorkingFolders, writeWorkingFile } from '../../core/working-folder';
import { statOf } from '../../library/folders';

export type StagingKind = 'rec' | 'ai' | 'meeting';

const UUID = '[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}';
const STAGING_NAME = new RegExp(`^(rec|ai|meeting)-(${UUID})$`, 'i');

/** Returns the session id in the name of a staging folder, or an empty string for any other name. */
export function stagingId(kind: StagingKind, name: string): string {
  const [, found, id = ''] = STAGING_NAME.exec(name) ?? [];
  return found === kind ? id : '';
}

/**
 * Whether a folder is a staging folder. Only these may be removed with their contents, because a session can also work
 * in a folder of the library.
 */
export function isStagingFolder(root: string, folder: string): boolean {
  return dirname(resolve(folder)) === resolve(root) && STAGING_NAME.test(basename(folder));
}

const ABANDONED_AFTER_MS = 24 * 60 * 60_000;

/** Whether a folder without a recording is abandoned. Its recorder may have just begun, so it is kept for a day. */
export const isAbandoned = (folder: string): boolean =>
  Date.now() - (statOf(folder)?.mtimeMs ?? 0) >= ABANDONED_AFTER_MS;

/** Tells recovery which account a folder belongs to, and which process is still working on it. */
type StagingOwner = { accountId: string; pid: number; isPrivate: boolean };

const ownerPath = (folder: string) => join(folder, 'owner.json');

const privatePath = (folder: string) => join(folder, 'private');

/** Marks a capture as private. An empty file can be created even on a full disk. */
export const stageInPrivate = (folder: string) => writeFileSync(privatePath(folder), '', { mode: 0o600 });

/**
 * Whether the capture in a folder was made in private. Null if it is from an earlier version, which didn't note that.
 */
export function wasStagedInPrivate(folder: string): boolean | null {
  if (existsSync(privatePath(folder))) return true;
  return readOwner(folder)?.isPrivate ?? null;
}

const readOwner = (folder: string) => readJsonRecord(ownerPath(folder)) as Partial<StagingOwner> | null;

export type Staging = ReturnType<typeof createStaging>;

/**
 * Creates and removes the folders that hold captures until their media is safe in the library. They are in the user's
 * data folder, because the system's temporary folder is emptied at each boot, and may be in memory.
 */
export function createStaging(root: string) {
  /** Earlier versions staged in the temporary folder. */
  const roots = () => [root, ...earlierWorkingFolders()];

  return {
    roots,

    async create(kind: StagingKind, id: string, accountId: string, isPrivate: boolean): Promise<string> {
      const folder = join(root, `${kind}-${id}`);
      await mkdir(root, { recursive: true, mode: 0o700 });
      await mkdir(folder, { mode: 0o700 });
      const owner: StagingOwner = { accountId, pid: process.pid, isPrivate };
      try {
        writeWorkingFile(ownerPath(folder), JSON.stringify(owner));
      } catch (error) {
        // Otherwise, each attempt on a full disk would leave a folder.
        await rm(folder, { recursive: true, force: true });
        throw error;
      }
      return folder;
    },

    /** Removes a staging folder with its contents. Ignores all other folders. */
    async remove(folder: string): Promise<void> {
      if (!folder || !roots().some((one) => isStagingFolder(one, folder))) return;
      // A last checkpoint may be written into it meanwhile.
      await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Whether a capture belongs to another account. Earlier versions didn't note the owner. */
export function belongsToOthers(folder: string, accountId: string): boolean {
  const owner = readOwner(folder)?.accountId;
  return typeof owner === 'string' && owner !== accountId;
}

/**
 * Whether another process of Tavlo still works on a capture. If the user quits while one is copied to a library on
 * another drive, the process only ends with the copy, and the next one may have started by then.
 */
export function isInUse(folder: string): boolean {
  const pid = Number(readOwner(folder)?.pid);
  return pid !== process.pid && isRunning(pid, statOf(ownerPath(folder))?.mtimeMs ?? 0);
}

function isRunning(pid: number, since: number): boolean {
  // After a reboot, the process id belongs to some other program.
  if (!(pid > 0) || since < Date.now() - uptime() * 1000) return false;
  try {
    process.kill(pid, 0);
  } catch (error) {
    if (codeOf(error) !== 'EPERM') return false;
  }
  return process.platform !== 'linux' || isThisProgram(pid);
}

/** Whether a process id is still Tavlo's. It may belong to another program by now, or to one of its threads. */
function isThisProgram(pid: number): boolean {
  const nameAndGroup = (id: number) =>
    /^Name:\s*(.*)[\s\S]*?^Tgid:\s*(\d+)/m.exec(readFileSync(`/proc/${id}/status`, 'utf8'))?.slice(1) ?? [];
  try {
    const [name, group] = nameAndGroup(pid);
    return Number(group) === pid && name === nameAndGroup(process.pid)[0];
  } catch {
    return false;
  }
}
