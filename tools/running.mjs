// Which program runs from this checkout.
import { readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const file = join(root, 'build', 'running');

export function isRunning() {
  try {
    const pid = Number(readFileSync(file, 'utf8'));
    process.kill(pid, 0);
    // Its number may be somebody else's by now.
    return process.platform !== 'linux' || readlinkSync(`/proc/${pid}/cwd`) === root;
  } catch {
    return false;
  }
}

export const noteRunning = (pid) => writeFileSync(file, String(pid));

/** Replaced below a running program, packages and pages would leave it with buttons that do nothing. */
export function refuseBelowProgram() {
  if (isRunning()) throw new Error('Tavlo runs from this checkout, which has changed since: quit it first.');
}
