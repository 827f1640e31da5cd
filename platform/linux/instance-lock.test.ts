import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { childModule } from '../../tests/child-module';
import { createInstanceLock } from './instance-lock';

const root = mkdtempSync(join(tmpdir(), 'tavlo-lock-'));
afterAll(() => rmSync(root, { recursive: true }));

test('the second copy makes the first one show itself, and gets the lock when that one is gone', async () => {
  // Longer than the path of a socket may be.
  const folder = join(root, 'x'.repeat(120));
  const shown = vi.fn();
  const [first, second] = [createInstanceLock(), createInstanceLock()];
  expect(await first.take(folder, shown)).toBe(true);
  expect(await second.take(folder, () => {})).toBe(false);
  await vi.waitFor(() => expect(shown).toHaveBeenCalledOnce());
  first.release();
  expect(await second.take(folder, () => {})).toBe(true);
  second.release();
});

test('of many copies that find the lock of a crashed one, exactly one gets it', async () => {
  const folder = join(root, 'crashed');
  mkdirSync(folder);
  const holder = await childModule(join(__dirname, '..', '..', 'tests', 'lock-until-killed.ts'));
  const child = holder.start(folder);
  await new Promise((resolve) => child.stdout?.once('data', resolve));
  child.kill('SIGKILL');
  await new Promise((resolve) => child.once('exit', resolve));
  holder.remove();

  const copies = Array.from({ length: 8 }, createInstanceLock);
  const taken = await Promise.all(copies.map((copy) => copy.take(folder, () => {})));
  expect(taken.filter(Boolean)).toHaveLength(1);
  for (const copy of copies) copy.release();
});
