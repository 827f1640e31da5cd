import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { build } from 'esbuild';

const checkout = dirname(__dirname);

/** Bundles a module so that tests can run it in a child process and kill it at any moment. Call `remove` when done. */
export async function childModule(path: string) {
  // The bundle must be inside the checkout, or the child process wouldn't find the installed packages.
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
