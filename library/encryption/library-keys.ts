import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { writeStateFileSync } from '../../core/state-file';
import { relocateDek } from './data-keys';
import { parseHeader, readHeaderBytes } from './encrypted-container';

/**
 * A second copy of every wrapped data key lies in the library itself, named by the nonce in the header of its file.
 * Key files are found by path and stay on this machine; these copies go where the library goes.
 */

const FOLDER = '.tavlo-keys';

/** The name of a file's key copy, or empty text when the file is not encrypted. */
export function libraryKeyName(path: string): string {
  try {
    return parseHeader(readHeaderBytes(path)).iv.toString('hex');
  } catch {
    return '';
  }
}

export function libraryKeyPath(libraryFolder: string, name: string): string {
  return join(libraryFolder, FOLDER, name);
}

export function readLibraryKey(libraryFolder: string, name: string): string | null {
  const path = libraryKeyPath(libraryFolder, name);
  return name && existsSync(path) ? readFileSync(path, 'utf8') : null;
}

/** The copies are a second line of defence: without one a file still opens on this machine. */
export function keepLibraryKey(libraryFolder: string, name: string, wrappedDek: string): boolean {
  if (!libraryFolder) return false;
  try {
    mkdirSync(join(libraryFolder, FOLDER), { recursive: true, mode: 0o700 });
    writeStateFileSync(libraryKeyPath(libraryFolder, name), wrappedDek);
    return true;
  } catch (error) {
    console.warn('tavlo: the library copy of a key could not be written', error);
    return false;
  }
}

export function dropLibraryKey(libraryFolder: string, name: string): void {
  if (!libraryFolder || !name) return;
  try {
    rmSync(libraryKeyPath(libraryFolder, name), { force: true });
  } catch (error) {
    console.warn('tavlo: the library copy of an old key could not be removed', error);
  }
}

export function libraryKeyNames(libraryFolder: string): string[] {
  try {
    return readdirSync(join(libraryFolder, FOLDER)).filter((name) => /^[0-9a-f]{24}$/.test(name));
  } catch {
    return [];
  }
}

/** The library root and the library folders of the single accounts below it. */
export function libraryFoldersBelow(libraryRoot: string): string[] {
  if (!libraryRoot) return [];
  const accounts = join(libraryRoot, 'accounts');
  const names = existsSync(accounts) ? readdirSync(accounts) : [];
  return [libraryRoot, join(libraryRoot, 'signed-out'), ...names.map((name) => join(accounts, name))];
}

function libraryFolderOf(libraryRoot: string, path: string): string {
  const [first = '', second = ''] = relative(libraryRoot, path).split(sep);
  if (first === 'signed-out') return join(libraryRoot, first);
  return first === 'accounts' && second ? join(libraryRoot, first, second) : libraryRoot;
}

/**
 * Moves the data key of a file that is about to move to another account's library, and its copy to that library. False
 * when the file has no key.
 */
export function relocateKeys(userDataFolder: string, libraryRoot: string, oldPath: string, newPath: string): boolean {
  if (!relocateDek(userDataFolder, oldPath, newPath)) return false;
  const name = libraryKeyName(existsSync(oldPath) ? oldPath : newPath);
  const [from, to] = [oldPath, newPath].map((path) => libraryFolderOf(libraryRoot, path));
  const copy = from && from !== to ? readLibraryKey(from, name) : null;
  if (from && to && copy !== null && keepLibraryKey(to, name, copy)) dropLibraryKey(from, name);
  return true;
}
