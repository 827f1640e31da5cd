// Compares the program with the simplest way to do the same thing. `npm run bench` measures everything, `npm run bench
// -- start` a single group. `--brief` is for trying out a change, and `recording --hour` records for an hour.
import { spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
// Bundled into a single file beside the built program. It isn't part of the program, because it uses the helpers of the
// tests.
const outfile = join(root, 'build', 'bench.cjs');
await build({
  entryPoints: [join(root, 'tools', 'bench', 'index.ts')],
  outfile,
  bundle: true,
  packages: 'external',
  platform: 'node',
  target: 'node20',
  format: 'cjs',
  logLevel: 'warning',
});
const { status } = spawnSync(process.execPath, [outfile, ...process.argv.slice(2)], { cwd: root, stdio: 'inherit' });
process.exit(status ?? 1);
