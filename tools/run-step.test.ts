import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const COLUMNS = 40;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavlo-step-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('shows a step on a single line in a narrow terminal, and ends npm on Ctrl+C, which would otherwise continue', async () => {
  const npm = join(folder, 'npm');
  writeFileSync(npm, `#!/bin/sh\ntrap '' INT HUP\necho $$ > ${npm}.pid\nwhile [ -e $0 ]; do sleep 0.1; done`);
  chmodSync(npm, 0o755);
  const what = 'Installing one package, another one and many more';
  writeFileSync(
    join(folder, 'step.mjs'),
    `import { runStep } from '${process.cwd()}/tools/run-step.mjs';\nawait runStep('${what}', 'npm', []);`,
  );
  const command = `stty cols ${COLUMNS}; exec ${process.execPath} ${join(folder, 'step.mjs')}`;
  const env = { ...process.env, PATH: `${folder}:${process.env.PATH}` };
  const terminal = spawn('script', ['--quiet', '--command', command, '/dev/null'], { env });
  let shown = '';
  terminal.stdout.on('data', (text) => {
    shown += text;
  });
  await vi.waitFor(() => expect(shown).toContain('0:02'));
  const ended = once(terminal, 'exit');
  terminal.stdin.write('\x03');
  await ended;
  const pid = Number(readFileSync(`${npm}.pid`, 'utf8'));
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'));
  expect(shown.split(/[\r\n]+/).filter((row) => row.length > COLUMNS)).toEqual([]);
});
