import { mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { openRecordings } from '../tests/captures';
import { makeMedia } from '../tests/media';

/**
 * Makes Node ignore capitals in file names, as memory sticks and Windows do. No disk on which the tests run does that.
 */
const { ignoringCapitals } = vi.hoisted(() => ({
  ignoringCapitals<Module extends object>({ readdirSync }: typeof import('node:fs'), module: Module, names: string[]) {
    const listed = (path: unknown) => {
      const [, folder, name = ''] = /^(.*tavlo-letters-.*\/videos)\/([^/]+)$/.exec(String(path)) ?? [];
      const others = folder ? readdirSync(folder) : [];
      const other = others.find((each) => each.toLowerCase() === name.toLowerCase());
      return other && !others.includes(name) ? `${folder}/${other}` : path;
    };
    const finding = (work: (...given: unknown[]) => unknown) => {
      return (path: unknown, ...more: unknown[]) => work(listed(path), ...more);
    };
    const found = Object.entries(module).filter(([name]) => names.includes(name));
    return { ...module, ...Object.fromEntries(found.map(([name, work]) => [name, finding(work)])) };
  },
}));
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return ignoringCapitals(fs, fs, ['existsSync', 'statSync', 'readFileSync']);
});
vi.mock('node:fs/promises', async (original) =>
  ignoringCapitals(await vi.importActual<typeof import('node:fs')>('node:fs'), await original<object>(), ['rm']),
);

const folder = mkdtempSync(join(tmpdir(), 'tavlo-letters-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('a film stays the same recording if only the capitals in its name change', async () => {
  const library = join(folder, 'library');
  makeMedia(join(library, 'videos', 'Holiday.mp4'));
  const { recordings, catalogue } = await openRecordings({ folder, library });
  const [film] = await recordings.listRecordings();
  const id = film?.id ?? '';
  await recordings.saveAiNotes(id, 'Sun');
  renameSync(join(library, 'videos', 'Holiday.mp4'), join(library, 'videos', 'holiday.mp4'));
  const renamed = { id, size_bytes: film?.size_bytes, video_path: join(library, 'videos', 'holiday.mp4') };
  expect(await recordings.listRecordings()).toMatchObject([{ ...renamed, has_ai_notes: true }]);
  // The catalogue is missing, as on a new computer.
  await catalogue.run('DELETE FROM recordings');
  expect(await recordings.listRecordings()).toMatchObject([renamed]);
  await recordings.deleteRecording(id);
  expect(readdirSync(join(library, 'videos'))).toEqual([]);
  await catalogue.close();
});
