// Who uses this checkout: the program that runs from it, and whoever prepares it for a start or a test run.
import { spawnSync } from 'node:child_process';
import { closeSync, mkdirSync, openSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const file = join(root, 'build', 'running');

/** While one is ending, the next can be there already. */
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
    // Its number may be somebody else's by now.
    return process.platform !== 'linux' || readlinkSync(`/proc/${pid}/cwd`) === root;
  } catch {
    return false;
  }
}

export const isRunning = () => runningPids().length > 0;

export const noteRunning = (pid) => writeFileSync(file, [...runningPids(), pid].join(' '));

/** Replaced below a running program, packages and pages would leave it with buttons that do nothing. */
export function refuseBelowProgram() {
  if (isRunning()) throw new Error('Tavlo runs from this checkout, which has changed since: quit it first.');
}

/**
 * Two that install and build at once would take each other's files away. The second one waits here until the first calls
 * what it got, or ends.
 */
export function takeTurn() {
  mkdirSync(dirname(file), { recursive: true });
  const turn = openSync(join(dirname(file), '.turn'), 'a');
  // It locks the file that we have opened, so that the lock outlasts it. Where it is missing, nobody waits.
  const lock = (...options) => spawnSync('flock', [...options, '3'], { stdio: ['ignore', 'ignore', 'inherit', turn] });
  if (lock('-n').status === 1) {
    console.log('Waiting for another start or test run, which is still preparing this checkout …');
    lock();
  }
  return () => closeSync(turn);
}
