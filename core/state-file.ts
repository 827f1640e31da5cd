import { closeSync, fsyncSync, openSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { open, writeFile } from 'node:fs/promises';
import { codeOf } from './user-error';

/** The ending that an unreadable file gets when it is set aside. */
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

/** The whole content, or its pieces, which then don't have to be joined first. */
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

/** Settles when every write that is running now has ended or failed. Used at the end of the program. */
export const stateFilesWritten = () => Promise.all([...underWay.values()].map(({ last }) => last));

async function replaceInTurn(path: string, content: Content, writes: AsyncWrites) {
  if (writes.overtaken > 0) return;
  // Not the name that the synchronous function uses, because both may be writing to the same file.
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
    // Nothing may be awaited between this check and the rename, or a synchronous write could come in between.
    if (writes.overtaken > 0) removeQuietly(temporary);
    else renameSync(temporary, path);
  } catch (error) {
    removeQuietly(temporary);
    throw error;
  }
}

/**
 * Sets a damaged file aside as `<name>.preserved`, so that a person can still rescue its content. Call this before
 * writing a new file in its place. An older copy is replaced. Returns whether the file was damaged. Throws if the file
 * can't be read now: it may be intact, so nothing may take its place.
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

/** Reads the JSON object in a state file. Null if the file is missing or contains anything else. */
export function readJsonRecord(path: string): Record<string, unknown> | null {
  try {
    return requireJsonRecord(path);
  } catch {
    return null;
  }
}

/** The same, but throws if the file exists and can't be read now. It must not be taken for an empty one. */
export function requireJsonRecord(path: string): Record<string, unknown> | null {
  const content = contentOf(path);
  return content && parseRecord(content);
}

/** Null if the file doesn't exist. */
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
    // The error that led here is more useful.
  }
}
