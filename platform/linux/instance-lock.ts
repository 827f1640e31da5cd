import { spawn } from 'node:child_process';
import { closeSync, mkdirSync, openSync, rmSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { InstanceLock, ShowAgain } from '../index';

/** A copy that is just starting may take a while to answer, and one that is ending may finish its work first. */
const ANSWERS_WITHIN_MS = 10_000;
/** One that has stopped listening is about to be gone, and one that has just started is about to listen. */
const MOST_TRIES = 30;
const TRIED_EVERY_MS = 100;
/** What `flock` answers then. */
const HELD_BY_ANOTHER = 1;

/**
 * One running copy for each user-data folder. It listens on a socket there; a later copy finds it, says on which display
 * it was started, and ends when the first one shows itself there. A home on the network can be in use on another computer
 * as well, where nobody hears that socket. So the running copy also holds a lock of the file system, which ends with it,
 * however it ends: who gets that replaces the socket of one that has crashed.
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
    /** At once, so that a copy started right after it gets the lock. */
    release() {
      if (!server) return;
      server.close();
      server = null;
      release();
    },
  };
}

/** Null where there can't be one, as on a full disk: nobody who is kept out could make room. */
function openToHold(path: string): number | null {
  try {
    return openSync(path, 'a', 0o600);
  } catch {
    return null;
  }
}

/** Whether the file is ours now, as long as it stays open. Where there are no such locks, nobody is kept out. */
function hold(file: number | null): Promise<boolean> {
  if (file === null) return Promise.resolve(true);
  return new Promise((resolve) => {
    // It locks the file that we have opened, so that the lock outlasts it.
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
