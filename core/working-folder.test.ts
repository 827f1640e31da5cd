import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { workingFolder, writeWorkingFile } from './working-folder';

let shared: string;
beforeEach(() => {
  shared = mkdtempSync(join(tmpdir(), 'tavlo-working-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(shared, { recursive: true, force: true });
});

test('an open folder of ours is closed to others and its content stays', () => {
  mkdirSync(join(shared, 'tavlo'));
  chmodSync(join(shared, 'tavlo'), 0o777);
  writeFileSync(join(shared, 'tavlo', 'rec-1'), 'capture in progress');
  expect(workingFolder(shared)).toBe(join(shared, 'tavlo'));
  expect(lstatSync(join(shared, 'tavlo')).mode & 0o777).toBe(0o700);
  expect(readFileSync(join(shared, 'tavlo', 'rec-1'), 'utf8')).toBe('capture in progress');
});

test('names that somebody else has taken keep nobody from working', () => {
  vi.stubEnv('XDG_CACHE_HOME', join(shared, 'home', '.cache'));
  for (const name of ['tavlo', `tavlo-${process.getuid?.()}`]) writeFileSync(join(shared, name), '');
  const folder = workingFolder(shared);
  expect(folder).toContain(join(shared, 'home', '.cache', 'tavlo-'));
  expect(workingFolder(shared)).toBe(folder);
});

test('a link planted under our name is not followed, as folder or as file', () => {
  const elsewhere = join(shared, 'elsewhere');
  mkdirSync(elsewhere);
  symlinkSync(elsewhere, join(shared, 'tavlo'));
  const folder = workingFolder(shared);
  expect(folder).toBe(join(shared, `tavlo-${process.getuid?.()}`));

  const target = join(elsewhere, 'precious');
  writeFileSync(target, 'precious');
  symlinkSync(target, join(folder, 'share-1'));
  writeWorkingFile(join(folder, 'share-1'), 'decrypted');
  expect(readFileSync(target, 'utf8')).toBe('precious');
  expect(lstatSync(join(folder, 'share-1')).mode & 0o777).toBe(0o600);
});
