// Checks everything that must hold before a change is merged, starting with the fastest checks.
import { spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const bin = (name) => join(root, 'node_modules', '.bin', name);

const steps = [
  ['Types', bin('tsc'), []],
  ['Style', bin('biome'), ['check', '--error-on-warnings', '.']],
  // Finds code, exports and packages that nothing uses.
  ['Unused code', bin('knip'), []],
  // Makes the build for users and has it check itself. Nothing else finds a module or package that is missing there.
  ['Package', process.execPath, ['tools/package.mjs']],
  ['Start check', join('build', 'tavlo', 'tavlo'), ['--smoke-test']],
  ['Tests', bin('vitest'), ['run', ...process.argv.slice(2)]],
];
for (const [name, program, args] of steps) {
  console.log(`\n${name}`);
  const { status } = spawnSync(program, args, { cwd: root, stdio: 'inherit' });
  if (status !== 0) process.exit(status ?? 1);
}
