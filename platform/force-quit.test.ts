import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../tests/desktop';
import { arm, type ForceQuitOptions, killTree, menuLabel, stop } from './force-quit';

let userDataFolder: string;
beforeEach(() => {
  userDataFolder = mkdtempSync(join(tmpdir(), 'tavlo-force-quit-'));
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(userDataFolder, { recursive: true, force: true });
});

test('ends children before their parents, and the program itself last', async () => {
  const script = 'echo $$; sh -c "echo \\$\\$; sleep 60; true"; true';
  const root = spawn('sh', ['-c', script], { stdio: ['ignore', 'pipe', 'ignore'] });
  const exited = once(root, 'exit');
  let written = '';
  root.stdout.on('data', (text) => {
    written += text;
  });
  await eventually(() => written.split('\n').length === 3);
  const [parent, child] = written.split('\n').map(Number);
  const killed: number[] = [];
  const kill = (pid: number) => {
    killed.push(pid);
    process.kill(pid, 'SIGKILL');
  };
  killTree(parent ?? 0, { kill });
  await exited;
  expect(killed.slice(-2)).toEqual([child, parent]);
  expect(killed).toHaveLength(3);
  for (const nobody of [0, 1, -1, 1.5, 'x']) killTree(nobody, { kill });
  expect(killed).toHaveLength(3);
});

const pidFile = () => join(userDataFolder, 'force-quit-mac.pid');

/** Imitates a Mac whose compiler turns the source into a shell script. */
function mac(source: string) {
  const chords = new Set<string>();
  const compile = vi.fn(async (path: string, program: string) => {
    writeFileSync(program, `#!/bin/sh\n${readFileSync(path, 'utf8')}\n`);
    chmodSync(program, 0o755);
    return 0;
  });
  const opts: ForceQuitOptions = {
    platform: 'darwin',
    userDataFolder,
    pid: 123,
    shortcuts: { register: (chord) => Boolean(chords.add(chord)), unregister: (chord) => void chords.delete(chord) },
    fire: () => {},
    readSource: async () => source,
    compile,
  };
  return { opts, chords, compile };
}

test('compiles the helper once for each source, lets it listen for the chord, and ends it with the program', async () => {
  const source = 'echo "for $1"; printf arm; sleep 0.1; echo ed; exec sleep 60';
  const { opts, chords, compile } = mac(source);
  const first = arm(opts);
  expect([...chords]).toEqual(['Command+Alt+Shift+Q']);
  await eventually(() => first.armed);
  expect(chords.size).toBe(0);
  const helper = first.child;
  stop(first);
  expect(await helper?.ended).toMatchObject({ status: null, stdout: expect.stringContaining('for 123') });
  expect([existsSync(pidFile()), chords.size]).toEqual([false, 0]);

  // The process ID of an old helper belongs to another program by now.
  writeFileSync(pidFile(), String(process.pid));
  const second = arm(opts);
  await eventually(() => second.armed);
  expect(compile).toHaveBeenCalledTimes(1);
  stop(second);
  const third = arm({ ...opts, readSource: async () => `${source} ` });
  await eventually(() => third.armed);
  expect(compile).toHaveBeenCalledTimes(2);
  stop(third);
});

test.each([
  ["can't register it", 'echo hotkey-failed; exec sleep 60'],
  ['ends early', 'exit 1'],
])('keeps the chord as an ordinary shortcut if the helper %s', async (_name, source) => {
  const { opts, chords } = mac(source);
  const handle = arm(opts);
  await eventually(() => existsSync(pidFile()));
  await eventually(() => chords.size === 1);
  expect([handle.armed, handle.fallback, chords.size]).toEqual([false, true, 1]);
  stop(handle);
  expect(chords.size).toBe(0);
});

test('uses an ordinary shortcut if there is no compiler', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { opts, chords } = mac('');
  const handle = arm({ ...opts, compile: async () => 2 });
  await eventually(() => warn.mock.calls.length);
  expect(warn).toHaveBeenCalledWith('tavlo: force-quit hotkey unavailable');
  expect([handle.child, chords.size]).toEqual([null, 1]);
  expect(menuLabel('win32')).toBe('Force Quit   Ctrl+Alt+Shift+Q');
});
