import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { build } from 'esbuild';

const checkout = dirname(__dirname);

/**
 * Builds a module so that tests can run it in processes of its own, and kill them at any moment. `remove` when done.
 */
export async function childModule(path: string) {
  // Inside the checkout, where the child finds the installed packages.
  mkdirSync(join(checkout, 'build'), { recursive: true });
  const folder = mkdtempSync(join(checkout, 'build', 'child-'));
  const outfile = join(folder, 'main', 'child.cjs');
  await build({ entryPoints: [path], outfile, bundle: true, platform: 'node', format: 'cjs', packages: 'external' });
  return {
    path: outfile,
    start: (...parameters: string[]): ChildProcess =>
      spawn(process.execPath, [outfile, ...parameters], { stdio: ['ignore', 'pipe', 'inherit'] }),
    remove: () => rmSync(folder, { recursive: true, force: true }),
  };
}
