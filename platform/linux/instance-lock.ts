import { closeSync, mkdirSync, openSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { codeOf } from '../../core/user-error';
import type { InstanceLock, ShowAgain } from '../index';

/** A copy that is just starting may take a while to answer, and one that is ending may finish its work first. */
const ANSWERS_WITHIN_MS = 10_000;
const GUARD_IS_STALE_AFTER_MS = 5_000;

/**
 * One running copy for each user-data folder. It listens on a socket there; a later copy finds it, says on which display
 * it was started, and ends when the first one shows itself there. A socket that nobody listens on was left by a crash and
 * is replaced.
 */
export function createInstanceLock(display = '', answersWithinMs = ANSWERS_WITHIN_MS) {
  const desktop = display.replace(/\.\d+$/, ''); // ":0.1" is another screen of the desktop ":0"
  let server: Server | null = null;
  let release = () => {};

  async function take(userDataFolder: string, showAgain: ShowAgain): Promise<InstanceLock> {
    mkdirSync(userDataFolder, { recursive: true, mode: 0o700 });
    // A socket's path may have 107 characters only; a folder that is open has a short name.
    const folder = openSync(userDataFolder, 'r');
    const socket = `/proc/self/fd/${folder}/instance.sock`;
    const guard = join(userDataFolder, 'instance.guard');
    try {
      for (;;) {
        const found = await askToShow(socket, desktop, answersWithinMs);
        if (found !== 'nobody') {
          closeSync(folder);
          return found;
        }
        // Of several copies that find a stale socket only one may replace it, or they replace each other's.
        if (!makeGuard(guard)) {
          await wait(20);
          continue;
        }
        try {
          if (await isListenedTo(socket)) continue;
          rmSync(socket, { force: true });
          server = await listen(socket, desktop, showAgain);
          release = () => {
            rmSync(socket, { force: true });
            closeSync(folder);
          };
          return 'taken';
        } finally {
          rmSync(guard, { recursive: true, force: true });
        }
      }
    } catch (error) {
      closeSync(folder);
      throw error;
    }
  }

  return {
    take,
    /** At once, so that a copy started right after it gets the lock. */
    release() {
      if (!server) return;
      server.close();
      server = null;
      release();
    },
  };
}

function makeGuard(path: string): boolean {
  try {
    mkdirSync(path);
    return true;
  } catch (error) {
    // On a full disk there can't be one, and nobody who is kept out could make room.
    if (codeOf(error) !== 'EEXIST') return true;
    // Its maker can have crashed as well, maybe before the clock was put back.
    const made = statSync(path, { throwIfNoEntry: false });
    if (made && Math.abs(Date.now() - made.mtimeMs) > GUARD_IS_STALE_AFTER_MS)
      rmSync(path, { recursive: true, force: true });
    return false;
  }
}

function listen(socket: string, desktop: string, showAgain: ShowAgain): Promise<Server> {
  return new Promise((resolve, reject) => {
    const server = createServer((other) => {
      other.on('error', () => {});
      other.once('data', async (theirs) => {
        if (String(theirs).trim() !== desktop) other.end('elsewhere');
        else if (await showAgain()) other.end('shown');
        // It hears of our end when the connection does.
        else other.write('ending');
      });
    });
    server.once('error', reject);
    server.listen(socket, () => {
      server.off('error', reject);
      server.on('error', (error) => console.error('tavlo: single instance', error));
      resolve(server);
    });
  });
}

/** Waits for the end of a copy that is about to end. */
function askToShow(
  socket: string,
  desktop: string,
  answersWithinMs: number,
): Promise<Exclude<InstanceLock, 'taken'> | 'nobody'> {
  return new Promise((resolve) => {
    let found: Awaited<ReturnType<typeof askToShow>> = 'nobody';
    const other = connect(socket, () => other.write(`${desktop}\n`));
    other.setTimeout(answersWithinMs, () => {
      found = 'silent';
      other.destroy();
    });
    other.on('data', (answer) => {
      if (String(answer) !== 'ending') found = String(answer) === 'elsewhere' ? 'elsewhere' : 'shown';
    });
    other.on('error', () => {});
    other.on('close', () => resolve(found));
  });
}

function isListenedTo(socket: string): Promise<boolean> {
  return new Promise((resolve) => {
    const other = connect(socket, () => {
      other.destroy();
      resolve(true);
    });
    other.on('error', () => resolve(false));
  });
}
