import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { writeStateFileSync } from '../../core/state-file';
import { liesBelow } from '../folders';

/** The data folder and the library of an account, at one moment. */
type Place = { home: string; library: string };

/** Earlier versions only noted the absolute path. */
type Noted = string | { library: string; path: string };

/**
 * Lists the files that are stored in plain form because no keyring was open or their encryption failed. The list is a
 * file in the account's data folder, with one line for each: the keyring is often not opened before the program ends.
 */
export function createPlainForNow(placeNow: () => Place) {
  const notePath = ({ home } = placeNow()) => join(home, 'plain-for-now.txt');
  /** Lines that are in the list already: while the user types, the same text is saved again and again. */
  const noted = new Set<string>();

  /**
   * Returns each line with the path that it stands for. The library may be elsewhere by now, for example in a home
   * folder that was renamed.
   */
  function read(): Map<string, string> {
    let lines: string[] = [];
    try {
      lines = readFileSync(notePath(), 'utf8').split('\n').filter(Boolean);
    } catch {
      // Nothing is waiting.
    }
    const paths = new Map<string, string>();
    for (const line of lines) {
      try {
        paths.set(line, presentPath(JSON.parse(line)));
      } catch {
        // cut off by a crash
      }
    }
    return paths;
  }

  function presentPath(noted: Noted): string {
    if (typeof noted === 'string') return noted;
    const then = join(noted.library, noted.path);
    const now = join(placeNow().library, noted.path);
    return !existsSync(then) && existsSync(now) ? now : then;
  }

  return {
    add(path: string, place = placeNow()) {
      const { library } = place;
      const note = notePath(place);
      const noting: Noted = liesBelow(library, path) ? { library, path: relative(library, path) } : path;
      const line = `${JSON.stringify(noting)}\n`;
      if (noted.has(note + line)) return;
      try {
        mkdirSync(dirname(note), { recursive: true, mode: 0o700 });
        appendFileSync(note, line, { mode: 0o600 });
        noted.add(note + line);
      } catch (error) {
        console.warn('tavlo: a file that is still to be encrypted could not be noted', error);
      }
    },

    all: (): string[] => [...new Set(read().values())],

    /** Removes files from the list. Those that were added meanwhile stay. */
    drop(done: ReadonlySet<string>) {
      noted.clear();
      const left = [...read()].filter(([, path]) => !done.has(path));
      if (left.length === 0) rmSync(notePath(), { force: true });
      else writeStateFileSync(notePath(), left.map(([line]) => `${line}\n`).join(''));
    },
  };
}
