import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { writeStateFileSync } from '../../core/state-file';
import { liesBelow } from '../folders';

/** The data folder and the library of an account, at one moment. */
type Place = { home: string; library: string };

/**
 * A file on the list. Only its absolute path is noted if it is outside the library, or if an earlier version noted it.
 */
type Entry = string | { library: string; path: string };

/**
 * Lists the files that are stored in plain form because no keyring was open, their encryption failed, or it isn't
 * finished yet. The list is a file in the account's data folder, with one line for each: the program often ends before
 * the keyring is opened or a long film is encrypted.
 */
export function createPlainForNow(placeNow: () => Place) {
  const listPath = ({ home } = placeNow()) => join(home, 'plain-for-now.txt');
  /**
   * Lines that this run has added, each after the path of its list. While the user types, the same text is saved again
   * and again, but is listed only once.
   */
  const added = new Set<string>();

  /**
   * Returns each line with the path that it stands for. The library may be elsewhere by now, for example in a home
   * folder that was renamed.
   */
  function read(list = listPath()): Map<string, string> {
    let lines: string[] = [];
    try {
      lines = readFileSync(list, 'utf8').split('\n').filter(Boolean);
    } catch {
      // There is no list, so no file is waiting.
    }
    const paths = new Map<string, string>();
    for (const line of lines) {
      try {
        paths.set(line, currentPath(JSON.parse(line)));
      } catch {
        // cut off by a crash
      }
    }
    return paths;
  }

  function currentPath(entry: Entry): string {
    if (typeof entry === 'string') return entry;
    const then = join(entry.library, entry.path);
    const now = join(placeNow().library, entry.path);
    return !existsSync(then) && existsSync(now) ? now : then;
  }

  return {
    add(path: string, place = placeNow()) {
      const { library } = place;
      const list = listPath(place);
      const entry: Entry = liesBelow(library, path) ? { library, path: relative(library, path) } : path;
      const line = `${JSON.stringify(entry)}\n`;
      if (added.has(list + line)) return;
      try {
        mkdirSync(dirname(list), { recursive: true, mode: 0o700 });
        appendFileSync(list, line, { mode: 0o600 });
        added.add(list + line);
      } catch (error) {
        console.warn('tavlo: a file that is still to be encrypted could not be noted', error);
      }
    },

    all: (): string[] => [...new Set(read().values())],

    /** Removes files from the list. Those that were added meanwhile stay. */
    drop(done: ReadonlySet<string>, place = placeNow()) {
      added.clear();
      const list = listPath(place);
      const left = [...read(list)].filter(([, path]) => !done.has(path));
      if (left.length === 0) rmSync(list, { force: true });
      else writeStateFileSync(list, left.map(([line]) => `${line}\n`).join(''));
    },
  };
}
