import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isSmokeTest, run } from './smoke-test';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavlo-smoke-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

test('starts the check only for the exact argument or variable', () => {
  expect(isSmokeTest(['node', 'x', '--smoke-test'], {})).toBe(true);
  expect(isSmokeTest([], { TAVLO_SMOKE_TEST: '1' })).toBe(true);
  expect(isSmokeTest([], { TAVLO_SMOKE_TEST: 'true' })).toBe(false);
});

async function checkBuild(modules: Record<string, string>, ready = async () => {}) {
  const build = join(folder, 'main');
  for (const [path, text] of Object.entries(modules)) {
    mkdirSync(dirname(join(build, path)), { recursive: true });
    writeFileSync(join(build, path), text);
  }
  const out = join(folder, 'report');
  vi.stubEnv('TAVLO_SMOKE_TEST_OUT', out);
  vi.spyOn(process.stdout, 'write').mockImplementation((...given) => {
    (given.at(-1) as () => void)();
    return true;
  });
  const exit = vi.fn();
  await run({ name: 'shell', version: '7', platform: 'linux', ready, exit }, { folder: build });
  return [exit.mock.calls, readFileSync(out, 'utf8')];
}

const forbidden = 'throw new Error("must not be loaded")';

test('every module of the main process is loaded, and nothing else', async () => {
  const others = ['core/Main.js', 'core/entry.js', 'speech/voices-worker.js', 'ui/recorder/a.js', 'tools/a/b.js'];
  const modules = Object.fromEntries(others.map((path) => [path, forbidden]));
  expect(
    await checkBuild({ ...modules, 'a.js': '', 'core/b.js': '', 'platform/linux/c.js': '', 'core/d.json': '' }),
  ).toEqual([[[0]], 'TAVLO_SMOKE_OK 3 modules shell=7 platform=linux\n']);
});

test('reports all modules that fail, and packages that are missing, by name', async () => {
  const needs = JSON.stringify({ dependencies: { 'better-sqlite3': '*', 'left-out': '*' } });
  const modules = { 'ai/z.js': 'throw "odd"', 'core/b.js': forbidden, 'core/c.js': '', 'package.json': needs };
  const [exits, text] = await checkBuild(modules);
  expect(exits).toEqual([[1]]);
  expect(text).toMatch(/^TAVLO_SMOKE_FAIL 3 module\(s\)\nb\.js: Error: must not be loaded\n/);
  expect(text).toMatch(/\nleft-out: .*\nz\.js: odd\n$/s);
});

test('a shell that never gets ready fails the check', async () => {
  vi.useFakeTimers();
  const checked = checkBuild({ 'core/a.js': '' }, () => new Promise(() => {}));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await checked).toEqual([[[1]], 'TAVLO_SMOKE_FAIL timeout waiting for app ready\n']);
});
