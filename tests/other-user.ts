import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { afterEach } from 'vitest';

/** Only root can play somebody else. */
export const isRoot = process.getuid?.() === 0;
export const NOBODY = 65_534;

const others: ChildProcess[] = [];
afterEach(() => {
  for (const other of others.splice(0)) other.kill();
});

/** A program of this user of the computer, which runs until the test ends; answers what it says first. */
export async function runAs(uid: number, script: string): Promise<string> {
  const other = spawn(process.execPath, ['-e', script], { uid, cwd: '/', stdio: ['ignore', 'pipe', 'inherit'] });
  others.push(other);
  return String((await once(other.stdout, 'data'))[0]);
}
