import { readFileSync, statSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { workingFolder, writeWorkingFile } from '../../core/working-folder';
import { isStagingFolder, type StagingKind } from './capture-fate';

/** Tells the recovery whose capture a folder holds, and which copy of the program is still at work on it. */
type StagingOwner = { accountId: string; pid: number };

const ownerPath = (folder: string) => join(folder, 'owner.json');

/** The folder in which a capture grows until its media is safe in the library. */
export async function createStagingFolder(kind: StagingKind, id: string, accountId: string): Promise<string> {
  const folder = join(workingFolder(), `${kind}-${id}`);
  await mkdir(folder, { mode: 0o700 });
  const owner: StagingOwner = { accountId, pid: process.pid };
  writeWorkingFile(ownerPath(folder), JSON.stringify(owner));
  return folder;
}

/** Removes a staging folder with all that it holds, and no other folder, whatever the caller believes it to be. */
export async function removeStagingFolder(folder: string): Promise<void> {
  if (!folder || !isStagingFolder(workingFolder(), folder)) return;
  // A last checkpoint may be written into it meanwhile.
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
}

/** Whether the capture is another account's, or another running copy of the program is still at work on it. */
export function isSomebodyElses(folder: string, accountId: string): boolean {
  try {
    const owner = JSON.parse(readFileSync(ownerPath(folder), 'utf8')) as Partial<StagingOwner>;
    if (typeof owner.accountId === 'string' && owner.accountId !== accountId) return true;
    return owner.pid !== process.pid && isRunning(Number(owner.pid), statSync(ownerPath(folder)).mtimeMs);
  } catch {
    // Earlier versions did not write down whose folder it is.
    return false;
  }
}

function isRunning(pid: number, since: number): boolean {
  // After a restart of the machine the number belongs to some other program.
  if (!(pid > 0) || since < Date.now() - uptime() * 1000) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
