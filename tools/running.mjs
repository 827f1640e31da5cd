// Keeps track of who uses this checkout: the program that runs from it, and scripts that prepare it for a start or a
// test run.
import { spawnSync } from 'node:child_process';
import { closeSync, mkdirSync, openSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const file = join(root, 'build', 'running');

/**
 * Returns the process ids of running programs. There may be two, because one can start while the other is still ending.
 */
function runningPids() {
  try {
    return readFileSync(file, 'utf8').split(' ').filter(isOurs);
  } catch {
    return [];
  }
}

function isOurs(pid) {
  try {
    process.kill(Number(pid), 0);
    // Another program may have this process id by now.
    return process.platform !== 'linux' || readlinkSync(`/proc/${pid}/cwd`) === root;
  } catch {
    return false;
  }
}

export const isRunning = () => runningPids().length > 0;

export const noteRunning = (pid) => writeFileSync(file, [...runningPids(), pid].join(' '));

/** Throws if the program is running. Replacing its packages and pages would leave it with buttons that do nothing. */
export function requireProgramStopped() {
  if (isRunning())
    throw new Error('Tavlo is running from this checkout, but its files have changed. Quit Tavlo first.');
}

/**
 * Lets only one process at a time install and build, because two would delete each other's files. A second one waits
 * here until the first calls the returned function, or ends.
 */
export function takeTurn() {
  mkdirSync(dirname(file), { recursive: true });
  const turn = openSync(join(dirname(file), '.turn'), 'a');
  // `flock` locks the file that this process has opened, so the lock remains when `flock` ends. If `flock` isn't
  // installed, nobody waits.
  const lock = (...options) => spawnSync('flock', [...options, '3'], { stdio: ['ignore', 'ignore', 'inherit', turn] });
  if (lock('-n').status === 1) {
    console.log('Waiting until another start or test run has prepared this checkout …');
    lock();
  }
  return () => closeSync(turn);
}
