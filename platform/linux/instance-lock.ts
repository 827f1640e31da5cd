import { spawn } from 'node:child_process';
import { closeSync, mkdirSync, openSync, rmSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { InstanceLock, ShowAgain } from '../index';

/** An instance that is just starting may take a while to answer, and one that is exiting may finish its work first. */
const ANSWERS_WITHIN_MS = 10_000;
/** If an instance has the lock but doesn't listen, it is about to exit or has just started, so we try again. */
const MOST_TRIES = 30;
const TRIED_EVERY_MS = 100;
/** The exit code of `flock` if another process has the lock. */
const HELD_BY_ANOTHER = 1;

/**
 * Allows one running instance for each user-data folder. That instance listens on a socket there. A later one connects
 * to it, says on which display it was started, and exits when the first one has shown itself there.
 *
 * A home folder on the network can also be in use on another computer, where nobody can reach that socket. So the
 * running instance also has a lock in the file system, which is released however it ends. An instance that gets this
 * lock replaces the socket of one that has crashed.
 */
export function createInstanceLock(display = '', answersWithinMs = ANSWERS_WITHIN_MS) {
  const desktop = display.replace(/\.\d+$/, ''); // ":0.1" is another screen of the desktop ":0"
  let server: Server | null = null;
  let release = () => {};

  async function take(userDataFolder: string, showAgain: ShowAgain): Promise<InstanceLock> {
    mkdirSync(userDataFolder, { recursive: true, mode: 0o700 });
    // The path of a socket can only have 107 characters. An open folder has a short path.
    const folder = openSync(userDataFolder, 'r');
    const socket = `/proc/self/fd/${folder}/instance.sock`;
    const held = openToHold(join(userDataFolder, 'instance.lock'));
    const close = () => {
      for (const file of [folder, held]) if (file !== null) closeSync(file);
    };
    try {
      let found: Awaited<ReturnType<typeof askToShow>> | 'away' = await askToShow(socket, desktop, answersWithinMs);
      for (let triesLeft = MOST_TRIES; found === 'nobody' && !(await hold(held)); triesLeft -= 1) {
        await wait(TRIED_EVERY_MS);
        found = triesLeft > 0 ? await askToShow(socket, desktop, answersWithinMs) : 'away';
      }
      if (found !== 'nobody') {
        close();
        return found;
      }
      rmSync(socket, { force: true });
      server = await listen(socket, desktop, showAgain);
    } catch (error) {
      close();
      throw error;
    }
    release = () => {
      rmSync(socket, { force: true });
      close();
    };
    return 'taken';
  }

  return {
    take,
    /** Synchronous, so that an instance that is started right afterwards gets the lock. */
    release() {
      if (!server) return;
      server.close();
      server = null;
      release();
    },
  };
}

/**
 * Null if the file can't be created, for example on a full disk. The program starts without a lock then, because the
 * user may need it to free some space.
 */
function openToHold(path: string): number | null {
  try {
    return openSync(path, 'a', 0o600);
  } catch {
    return null;
  }
}

/**
 * Locks the file for as long as it is open. Resolves to false if another process has the lock. If the system has no
 * such locks, every instance may start.
 */
function hold(file: number | null): Promise<boolean> {
  if (file === null) return Promise.resolve(true);
  return new Promise((resolve) => {
    // `flock` locks the file that we have opened, so the lock stays when `flock` exits.
    const asked = spawn('flock', ['-n', '3'], { stdio: ['ignore', 'ignore', 'ignore', file] });
    asked.on('error', () => resolve(true));
    asked.on('exit', (code) => resolve(code !== HELD_BY_ANOTHER));
  });
}

function listen(socket: string, desktop: string, showAgain: ShowAgain): Promise<Server> {
  return new Promise((resolve, reject) => {
    const server = createServer((other) => {
      other.on('error', () => {});
      other.once('data', async (theirs) => {
        if (String(theirs).trim() !== desktop) other.end('elsewhere');
        else if (await showAgain()) other.end('shown');
        // The other instance notices our exit when the connection closes.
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

/** Asks the running instance to show itself. If that instance is about to exit, waits until it has. */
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
