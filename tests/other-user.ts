import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { afterEach } from 'vitest';

/** Only root can start programs as another user. */
export const isRoot = process.getuid?.() === 0;
export const NOBODY = 65_534;

const others: ChildProcess[] = [];
afterEach(() => {
  for (const other of others.splice(0)) other.kill();
});

/** Runs a script as another user of the computer until the test ends. Returns the first thing that it prints. */
export async function runAs(uid: number, script: string): Promise<string> {
  const other = spawn(process.execPath, ['-e', script], { uid, cwd: '/', stdio: ['ignore', 'pipe', 'inherit'] });
  others.push(other);
  return String((await once(other.stdout, 'data'))[0]);
}
