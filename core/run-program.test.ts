import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { getPriority } from 'node:os';
import type { Readable } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { childModule } from '../tests/child-module';
import { runProgram, startProgram } from './run-program';

/** A killed process still has an ID until its parent has noticed, but no command line any more. */
const isRunning = (pid: number) =>
  existsSync(`/proc/${pid}/cmdline`) && readFileSync(`/proc/${pid}/cmdline`, 'utf8') !== '';

test('kills a program that exceeds its time limit, and everything that it has started', async () => {
  const { status, stdout } = await runProgram('sh', ['-c', 'sleep 60 & echo $!; wait'], {
    limitMs: 300,
    expected: 'any',
  });
  expect(status).toBeNull();
  await vi.waitFor(() => expect(isRunning(Number(stdout))).toBe(false));
});

test('settles when the program has ended, even if something that it started still holds its output open', async () => {
  const { status, stdout } = await runProgram('sh', ['-c', 'sleep 60 & echo $!; exit 3'], { limitMs: 60_000 });
  expect([status, isRunning(Number(stdout))]).toEqual([3, true]);
  process.kill(Number(stdout), 'SIGKILL');
});

test('ends a long-running program together with this process, even if this process is killed', async () => {
  const runner = await childModule('tests/run-until-killed.ts');
  try {
    const us = runner.start();
    const [pid] = await once(us.stdout as Readable, 'data');
    await vi.waitFor(() => expect(readFileSync(`/proc/${Number(pid)}/cmdline`, 'utf8')).toMatch(/^sleep/));
    us.kill('SIGKILL');
    await vi.waitFor(() => expect(isRunning(Number(pid))).toBe(false));
  } finally {
    runner.remove();
  }
});

test.runIf(existsSync('/proc/self/autogroup'))('lowers the priority of a program in no hurry', () => {
  const { pid, end } = startProgram('sleep', ['60'], { isInNoHurry: true, expected: 'any' });
  expect(readFileSync(`/proc/${pid}/autogroup`, 'utf8')).toMatch(/nice 10$/m);
  expect(getPriority(pid)).toBe(10);
  end();
});

test("logs only the exit codes that the caller doesn't expect", async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  await runProgram('sh', ['-c', 'exit 1'], { expected: [0, 1] });
  const unwanted = new AbortController();
  const endless = startProgram('sleep', ['60'], { signal: unwanted.signal });
  unwanted.abort();
  expect((await endless.ended).status).toBeNull();
  expect(log).not.toHaveBeenCalled();
  expect(await runProgram('/nowhere/tool', [], {})).toMatchObject({ status: 1, startError: { code: 'ENOENT' } });
  await runProgram('sh', ['-c', 'echo no such disk >&2; exit 2'], {});
  expect(log.mock.calls).toEqual([
    ['tavlo: /nowhere/tool spawn /nowhere/tool ENOENT', ''],
    ['tavlo: sh ended with 2', 'no such disk'],
  ]);
});
