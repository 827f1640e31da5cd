import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  earlierWorkingFolders,
  exchangeFolder,
  removeExchangeFiles,
  removeStaleWorkingFiles,
  removeWorkingFiles,
  setWorkingFolders,
  workingFolder,
  writeWorkingFile,
} from './working-folder';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavlo-working-'));
  vi.stubEnv('TMPDIR', join(folder, 'tmp'));
  mkdirSync(join(folder, 'tmp'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

function put(...path: string[]) {
  mkdirSync(join(folder, ...path, '..'), { recursive: true });
  writeFileSync(join(folder, ...path), 'plain');
  return join(folder, ...path);
}

test('removes what killed runs have left, but not captures of earlier versions or files of this run', async () => {
  setWorkingFolders(folder);
  const own = join(workingFolder('whatsapp'), 'film.mp4');
  writeWorkingFile(own, 'plain');
  const left = [
    put('work', 'killed', 'share-1.mp4'),
    put('share-whatsapp', 'film.mp4'),
    put('tmp', 'tavlo', 'share-1.mp4'),
  ];
  const staged = put('tmp', 'tavlo', 'rec-1', 'video.webm');
  await removeStaleWorkingFiles();
  expect([...left, staged, own].map((path) => existsSync(path))).toEqual([false, false, false, true, true]);
  expect(statSync(workingFolder()).mode & 0o777).toBe(0o700);

  removeWorkingFiles();
  expect(readdirSync(join(folder, 'work'))).toEqual([]);
});

test('lends files to other programs where only this user can read them, and removes them all', async () => {
  const downloads = join(folder, 'Downloads');
  mkdirSync(join(downloads, 'Tavlo to share', 'of another copy'), { recursive: true });
  setWorkingFolders(join(folder, 'data'), downloads);
  const film = join(exchangeFolder('film', 'whatsapp'), 'film.mp4');
  writeWorkingFile(film, 'plain');
  expect(relative(downloads, film)).toMatch(/^Tavlo to share\b/);
  const ofThisRun = join(film, '..', '..', '..');
  expect(statSync(ofThisRun).mode & 0o777).toBe(0o700);
  const killed = join(ofThisRun, '..', 'killed');
  mkdirSync(killed);
  await removeStaleWorkingFiles();
  expect([film, killed].map((path) => existsSync(path))).toEqual([true, false]);

  removeWorkingFiles();
  expect(readdirSync(join(downloads, 'Tavlo to share'))).toEqual(['of another copy']);
  rmSync(join(downloads, 'Tavlo to share', 'of another copy'), { recursive: true });
  exchangeFolder('film');
  removeWorkingFiles();
  expect(readdirSync(downloads)).toEqual([]);

  // Deleting a recording removes its copies as well, and the next account finds none.
  const [deleted, kept] = ['a', 'b'].map((id) => join(exchangeFolder(id, 'whatsapp'), 'film.mp4')) as [string, string];
  for (const copy of [deleted, kept]) writeWorkingFile(copy, 'plain');
  removeExchangeFiles('a');
  expect([deleted, kept].map((copy) => existsSync(copy))).toEqual([false, true]);
  for (let time = 0; time < 2; time += 1) removeExchangeFiles();
  expect(readdirSync(downloads)).toEqual([]);
});

test('ignores a link that somebody has put in the place of an earlier working folder', () => {
  const elsewhere = mkdtempSync(join(folder, 'elsewhere-'));
  symlinkSync(elsewhere, join(folder, 'tmp', 'tavlo'));
  expect(earlierWorkingFolders()).toEqual([]);
});
