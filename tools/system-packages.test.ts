import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavlo-packages-test-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Sets up a computer on which nothing is installed yet. `chromium` is the version that its apt offers. Returns what the
 * setup says and installs.
 */
function setUpWhere(chromium: string) {
  const installed = join(folder, 'installed');
  const programs = {
    // Simulates that the user presses Ctrl+C during the installation, and that apt continues.
    'apt-get': `echo "$@" >> ${installed}; case "$*" in *" install "*) kill -INT $PPID;; esac`,
    'apt-cache': `echo "$3:"; echo "  Installed: (none)"; echo "  Candidate: ${chromium}"`,
    sudo: '[ "$1" = -n ] || exec env "$@"',
  };
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
    chmodSync(join(folder, name), 0o755);
  }
  for (const name of ['env', 'sh']) symlinkSync(`/usr/bin/${name}`, join(folder, name));
  const script = `import('./tools/system-packages.mjs')
    .then(({ installSystemPackages }) => installSystemPackages({}))
    .catch(({ message }) => console.log(message));`;
  // Simulates that Google can't be reached.
  const env = { PATH: folder, https_proxy: 'http://127.0.0.1:9' };
  const { stdout } = spawnSync(process.execPath, ['-e', script], { env, encoding: 'utf8' });
  const asked = existsSync(installed) ? readFileSync(installed, 'utf8') : '';
  return { said: stdout.trim().split('\n'), installs: asked.split('\n').filter((line) => line.includes(' install ')) };
}

test('installs missing packages by name without removing any, and ends the setup on Ctrl+C', () => {
  const { said, installs } = setUpWhere('156.0');
  expect(installs).toEqual([expect.stringMatching(/ --no-remove chromium ffmpeg /)]);
  expect(said.at(-1)).toBe('The installation was interrupted. Start again to go on with it.');
});

test('reports that there is no browser before it installs anything', () => {
  const { said, installs } = setUpWhere('(none)');
  expect(installs).toEqual([]);
  expect(said.at(-1)).toBe(
    'Tavlo needs Google Chrome or Chromium for its windows. Get Chrome from google.com/chrome, then run npm start again.',
  );
});
