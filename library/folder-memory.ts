import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { forEachInSlices } from '../core/for-each-in-slices';
import { isOneFile, namesIn, statOf } from './folders';

/** The size of a folder is the total size of its direct entries. On most disks, a renamed file keeps its `inode`. */
export type FileFacts = { size: number; changedMs: number; inode: number; isFolder: boolean };

type KnownFolder = {
  changedMs: number;
  /** Restoring a backup can set `changedMs` back to what it was, but not this. */
  touchedMs: number;
  /** Whether the folder's time is old enough: any later change to its entries is then sure to change it. */
  isSettled: boolean;
  names: ReadonlySet<string>;
  /** The same names in lower case. Only made when somebody asks for a name that isn't there. */
  bySmallLetters?: Map<string, string>;
  facts: Map<string, FileFacts>;
};

/** What changed this recently may still be changing, and some disks store times in steps of two seconds. */
const SETTLED_AFTER_MS = 10_000;
export const hasSettled = (changedMs: number) => Math.abs(Date.now() - changedMs) > SETTLED_AFTER_MS;

const NOTHING: ReadonlySet<string> = new Set();

export type FolderMemory = ReturnType<typeof createFolderMemory>;

/** Remembers what is in large folders, so that only folders with changes are read again. */
export function createFolderMemory() {
  let known = new Map<string, KnownFolder>();
  let version = 0;

  async function lookAt(folder: string): Promise<KnownFolder | undefined> {
    const stats = statOf(folder);
    if (!stats) return undefined;
    const { mtimeMs: changedMs, ctimeMs: touchedMs } = stats;
    const before = known.get(folder);
    if (before?.isSettled && before.changedMs === changedMs && before.touchedMs === touchedMs) return before;
    // If a network drive fails for a moment, this mustn't be remembered as an empty folder.
    const found = await readdir(folder).catch(() => null);
    if (!found) return before;
    const names = new Set<string>();
    await forEachInSlices(found, (name) => names.add(name));
    return { changedMs, touchedMs, isSettled: hasSettled(changedMs), names, facts: new Map<string, FileFacts>() };
  }

  /** Returns the path of a file with the capitals that its folder uses. */
  function spelled(path: string): string {
    const end = path.lastIndexOf(sep);
    const [place, name] = [path.slice(0, end), path.slice(end + 1)];
    const folder = known.get(place);
    if (!folder || folder.names.has(name)) return path;
    folder.bySmallLetters ??= new Map([...folder.names].map((other) => [other.toLowerCase(), other]));
    const other = folder.bySmallLetters.get(name.toLowerCase());
    const itsPath = place + sep + other;
    return other && isOneFile(path, itsPath) ? itsPath : path;
  }

  return {
    spelled,

    /**
     * Must be awaited before the questions below, with all folders that they are about. Returns a number that stays the
     * same as long as the answers do.
     */
    async look(folders: string[]): Promise<number> {
      const now = new Map<string, KnownFolder>();
      for (const folder of folders) {
        const found = await lookAt(folder);
        if (found) now.set(folder, found);
      }
      if (now.size !== known.size || [...now].some(([path, folder]) => known.get(path) !== folder)) version += 1;
      known = now;
      return version;
    },

    /** The number that `look` would return if nothing had changed since. */
    version: () => version,

    /** Returns the same set as before if no file can have been added, removed or renamed. */
    names: (folder: string): ReadonlySet<string> => known.get(folder)?.names ?? NOTHING,

    has: (path: string): boolean => {
      const end = path.lastIndexOf(sep);
      return known.get(path.slice(0, end))?.names.has(path.slice(end + 1)) || existsSync(path);
    },

    /**
     * Returns what is known about an entry of these folders, as of the last `look`. Any other path is looked up now.
     */
    factsOf(given: string): FileFacts | undefined {
      const path = spelled(given);
      const end = path.lastIndexOf(sep);
      const name = path.slice(end + 1);
      const folder = known.get(path.slice(0, end));
      const before = folder?.facts.get(name);
      if (before && !before.isFolder) return before;
      if (folder && !folder.names.has(name)) return undefined;
      const facts = factsNow(path, before);
      if (facts && !hasSettled(facts.changedMs)) version += 1;
      else if (facts) folder?.facts.set(name, facts);
      return facts;
    },

    /**
     * Checks each remembered file itself, and returns whether one has changed. Overwriting a file in place doesn't
     * change its folder.
     */
    async hasOverwritten(): Promise<boolean> {
      let isChanged = false;
      for (const [folder, { facts }] of known) {
        await forEachInSlices(facts, ([name, { size, changedMs, isFolder }]) => {
          const now = isFolder ? undefined : statOf(join(folder, name));
          if (!now || (now.size === size && now.mtimeMs === changedMs)) return;
          facts.delete(name);
          version += 1;
          isChanged = true;
        });
      }
      return isChanged;
    },
  };
}

/**
 * Looks up a file or folder. If a folder hasn't changed since `before`, its size isn't calculated again, because there
 * can be many screenshots in it.
 */
export function factsNow(path: string, before?: FileFacts): FileFacts | undefined {
  const stats = statOf(path);
  if (!stats) return undefined;
  const { mtimeMs: changedMs, ino: inode } = stats;
  if (!stats.isDirectory()) return { size: stats.size, changedMs, inode, isFolder: false };
  if (before?.isFolder && before.changedMs === changedMs) return before;
  const size = namesIn(path).reduce((sum, name) => sum + (statOf(join(path, name))?.size ?? 0), 0);
  return { size, changedMs, inode, isFolder: true };
}
