import { closeSync, mkdirSync, openSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { codeOf } from '../../core/user-error';

const ANSWERS_WITHIN_MS = 2_000;
const GUARD_IS_STALE_AFTER_MS = 5_000;
const HELLO = 'tavlo\n';

/**
 * One running copy for each user-data folder. It listens on a socket there; a later copy finds it, makes it show itself
 * and ends. A socket that nobody listens on was left by a crash and is replaced.
 */
export function createInstanceLock() {
  let server: Server | null = null;
  let release = () => {};

  async function take(userDataFolder: string, onSecondCopy: () => void): Promise<boolean> {
    mkdirSync(userDataFolder, { recursive: true, mode: 0o700 });
    // A socket's path may have 107 characters only; a folder that is open has a short name.
    const folder = openSync(userDataFolder, 'r');
    const socket = `/proc/self/fd/${folder}/instance.sock`;
    const guard = join(userDataFolder, 'instance.guard');
    try {
      while (!(await isAnswered(socket))) {
        // Of several copies that find a stale socket only one may replace it, or they replace each other's.
        if (!makeGuard(guard)) {
          await wait(20);
          continue;
        }
        try {
          if (await isAnswered(socket)) break;
          rmSync(socket, { force: true });
          server = await listen(socket, onSecondCopy);
          release = () => {
            rmSync(socket, { force: true });
            closeSync(folder);
          };
          return true;
        } finally {
          rmSync(guard, { recursive: true, force: true });
        }
      }
    } catch (error) {
      closeSync(folder);
      throw error;
    }
    closeSync(folder);
    return false;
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
    // Its maker can have crashed as well.
    const made = statSync(path, { throwIfNoEntry: false });
    if (made && Date.now() - made.mtimeMs > GUARD_IS_STALE_AFTER_MS) rmSync(path, { recursive: true, force: true });
    return false;
  }
}

function listen(socket: string, onSecondCopy: () => void): Promise<Server> {
  return new Promise((resolve, reject) => {
    const server = createServer((other) => {
      other.on('error', () => {});
      other.end(HELLO);
      onSecondCopy();
    });
    server.once('error', reject);
    server.listen(socket, () => {
      server.off('error', reject);
      server.on('error', (error) => console.error('tavlo: single instance', error));
      resolve(server);
    });
  });
}

function isAnswered(socket: string): Promise<boolean> {
  return new Promise((resolve) => {
    const other = connect(socket);
    // A copy that hangs still holds the library.
    other.setTimeout(ANSWERS_WITHIN_MS, () => other.destroy());
    other.once('connect', () => resolve(true));
    other.once('error', () => resolve(false));
    other.resume();
  });
}
