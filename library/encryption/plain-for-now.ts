import { appendFileSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { writeStateFileSync } from '../../core/state-file';

/**
 * What was stored in plain form because no keyring was open or its encryption failed, noted in the account's home: a
 * line for each file. Often nobody opens the keyring before the program ends.
 */
export function createPlainForNow(accountHome: () => string) {
  const notePath = (home = accountHome()) => join(home, 'plain-for-now.txt');
  /** Notes are rewritten with every sentence that somebody types. */
  const noted = new Set<string>();

  function all(): string[] {
    let lines: string[] = [];
    try {
      lines = readFileSync(notePath(), 'utf8').split('\n').filter(Boolean);
    } catch {
      // Nothing is waiting.
    }
    return [...new Set(lines)].flatMap((line) => {
      try {
        return [String(JSON.parse(line))];
      } catch {
        return []; // cut off by a crash
      }
    });
  }

  return {
    add(path: string, home?: string) {
      const note = notePath(home);
      const line = `${JSON.stringify(path)}\n`;
      if (noted.has(note + line)) return;
      try {
        mkdirSync(dirname(note), { recursive: true, mode: 0o700 });
        appendFileSync(note, line, { mode: 0o600 });
        noted.add(note + line);
      } catch (error) {
        console.warn('tavlo: a file that is still to be encrypted could not be noted', error);
      }
    },

    all,

    /** What was noted since they were looked at stays. */
    drop(done: ReadonlySet<string>) {
      noted.clear();
      const left = all().filter((path) => !done.has(path));
      if (left.length === 0) rmSync(notePath(), { force: true });
      else writeStateFileSync(notePath(), left.map((path) => `${JSON.stringify(path)}\n`).join(''));
    },
  };
}
