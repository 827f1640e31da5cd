import { closeSync, fsyncSync, openSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { open, writeFile } from 'node:fs/promises';
import { codeOf } from './user-error';

/** What a file that could not be read is called once it was set aside. */
export const PRESERVED_SUFFIX = '.preserved';

type AsyncWrites = { last: Promise<void>; waiting: number; overtaken: number };

/** Asynchronous writes under way, by target. */
const underWay = new Map<string, AsyncWrites>();

/**
 * Replaces a state file so that a crash at any moment leaves the old content or the new, never a part of it. Readable
 * by the user only. The folder must exist: creating it here could fill the mount point of an unplugged drive.
 */
export function writeStateFileSync(path: string, content: string | Uint8Array): void {
  const temporary = `${path}.tmp`;
  try {
    rmSync(temporary, { force: true });
    const file = openSync(temporary, 'wx', 0o600);
    try {
      writeFileSync(file, content);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, path);
  } catch (error) {
    removeQuietly(temporary);
    throw error;
  }
  const writes = underWay.get(path);
  if (writes) writes.overtaken = writes.waiting;
}

/** One text, or many pieces of it, which saves putting them together. */
type Content = string | Uint8Array | readonly Uint8Array[];

/**
 * The same without blocking. Writes of one file land in the order of their calls; one that a synchronous write has
 * overtaken in the meantime is dropped, so that older content never replaces newer.
 */
export function writeStateFile(path: string, content: Content): Promise<void> {
  const writes = underWay.get(path) ?? { last: Promise.resolve(), waiting: 0, overtaken: 0 };
  underWay.set(path, writes);
  writes.waiting += 1;
  const written = writes.last.then(async () => {
    try {
      await replaceInTurn(path, content, writes);
    } finally {
      writes.waiting -= 1;
      if (writes.overtaken > 0) writes.overtaken -= 1;
      if (writes.waiting === 0) underWay.delete(path);
    }
  });
  writes.last = written.catch(() => {});
  return written;
}

/** For the end of the program: settles when all that is being written now has landed, or has failed. */
export const stateFilesWritten = () => Promise.all([...underWay.values()].map(({ last }) => last));

async function replaceInTurn(path: string, content: Content, writes: AsyncWrites) {
  if (writes.overtaken > 0) return;
  // Another name than the synchronous form uses: both can be at work on one target.
  const temporary = `${path}.new`;
  try {
    rmSync(temporary, { force: true });
    const file = await open(temporary, 'wx', 0o600);
    try {
      await writeFile(file, content);
      await file.sync();
    } finally {
      await file.close();
    }
    // No wait between the question and the rename, or a synchronous write could still slip in between.
    if (writes.overtaken > 0) removeQuietly(temporary);
    else renameSync(temporary, path);
  } catch (error) {
    removeQuietly(temporary);
    throw error;
  }
}

/**
 * Call before a new file takes the place of one that may be damaged: what does not parse as it should is set aside as
 * `<name>.preserved` (an older copy goes), so that a person can still rescue it. Answers whether that happened. Fails
 * when the file can't be read now: then it may be sound, and nothing may take its place.
 */
export function preserveUnreadable(
  path: string,
  readsWell: (content: Buffer) => boolean = (content) => parseRecord(content) !== null,
): boolean {
  const content = contentOf(path);
  if (!content || readsWell(content)) return false;
  renameSync(path, path + PRESERVED_SUFFIX);
  return true;
}

/** The one object whose JSON text a file holds, as all our state files do; null for any other file and for none. */
export function readJsonRecord(path: string): Record<string, unknown> | null {
  try {
    return requireJsonRecord(path);
  } catch {
    return null;
  }
}

/** The same for what must not pass for empty: it fails when the file is there and can't be read now. */
export function requireJsonRecord(path: string): Record<string, unknown> | null {
  const content = contentOf(path);
  return content && parseRecord(content);
}

/** Null for a file that is not there. */
function contentOf(path: string): Buffer | null {
  try {
    return readFileSync(path);
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null;
    throw error;
  }
}

function parseRecord(content: Buffer): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(content.toString('utf8'));
    return typeof value === 'object' && value !== null && !Array.isArray(value)
      ? (value as Record<string, unknown>)
      : null;
  } catch {
    return null;
  }
}

function removeQuietly(path: string) {
  try {
    rmSync(path, { force: true });
  } catch {
    // The failure that brought us here says more.
  }
}
