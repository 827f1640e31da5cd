/*
 * Runs the Linux instance lock against real files, sockets and processes in a temporary folder.
 * Where an instance must crash, hang or exit, `startHolder` runs it as a child process that can be
 * killed or frozen; otherwise both sides live in this process. Each test checks what `take`
 * resolves to.
 */
import { once } from 'node:events';
import { mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { childModule } from '../../tests/child-module';
import { createInstanceLock } from './instance-lock';

const root = mkdtempSync(join(tmpdir(), 'tavlo-lock-'));
let holder: Awaited<ReturnType<typeof childModule>>;
beforeAll(async () => {
  holder = await childModule(join(__dirname, '..', '..', 'tests', 'lock-until-killed.ts'));
});
afterAll(() => {
  holder.remove();
  rmSync(root, { recursive: true });
});

/** Starts another process that has the lock. */
async function startHolder(folder: string) {
  const child = holder.start(folder);
  // The first output is the sign that the child has the lock. Without this wait, the test's own
  // `take` could get there first.
  await once(child.stdout as Readable, 'data');
  return child;
}

test('makes the first instance show itself when a second one starts, and frees the lock when it ends', async () => {
  // Longer than the path of a socket may be.
  const folder = join(root, 'x'.repeat(120));
  const showAgain = vi.fn(() => true);
  const first = createInstanceLock(':1');
  // Both displays become the desktop `:1`, so `second` gets `shown`. `:2` gets `elsewhere` without
  // a call of `showAgain`, hence the single call below.
  const second = createInstanceLock(':1.0');
  expect(await first.take(folder, showAgain)).toBe('taken');
  expect(await second.take(folder, () => true)).toBe('shown');
  expect(await createInstanceLock(':2').take(folder, () => true)).toBe('elsewhere');
  expect(showAgain).toHaveBeenCalledOnce();
  first.release();
  expect(await second.take(folder, () => true)).toBe('taken');
  second.release();
});

test('waits for an instance that is exiting, but not for one that hangs', async () => {
  const folder = join(root, 'ending');
  const first = await startHolder(folder);
  const copy = createInstanceLock();
  const taking = copy.take(folder, () => true);
  await once(first.stdout as Readable, 'data');
  first.kill('SIGKILL');
  expect(await taking).toBe('taken');
  copy.release();

  const hung = await startHolder(folder);
  // A stopped process keeps its listening socket, so connecting works but no answer comes within
  // the 100 ms.
  hung.kill('SIGSTOP');
  expect(await createInstanceLock('', 100).take(folder, () => true)).toBe('silent');
  hung.kill('SIGKILL');
});

test('gives the lock of a crashed instance to exactly one of many new ones', async () => {
  const folder = join(root, 'crashed');
  const crashed = await startHolder(folder);
  crashed.kill('SIGKILL');
  await once(crashed, 'exit');
  const copies = Array.from({ length: 8 }, () => createInstanceLock());
  const taken = await Promise.all(copies.map((copy) => copy.take(folder, () => true)));
  // Those that miss the file lock ask again every 100 ms until the winner listens. Any copy may
  // win, so the results are sorted.
  expect(taken.toSorted()).toEqual([...Array(7).fill('shown'), 'taken']);
  for (const copy of copies) copy.release();
});

test('does not start while an instance on another computer uses the same home folder', async () => {
  const folder = join(root, 'home');
  const there = await startHolder(folder);
  // Its socket is visible here as well, but nobody listens on it.
  const unheard = await startHolder(join(root, 'unheard'));
  unheard.kill('SIGKILL');
  await once(unheard, 'exit');
  // Puts the dead socket over the live one: connecting fails, yet `there` keeps the file lock.
  // `take` retries for about 3 seconds before it gives `away`.
  renameSync(join(root, 'unheard', 'instance.sock'), join(folder, 'instance.sock'));
  const here = createInstanceLock();
  expect(await here.take(folder, () => true)).toBe('away');
  // The other computer has crashed.
  there.kill('SIGKILL');
  expect(await here.take(folder, () => true)).toBe('taken');
  here.release();
});
