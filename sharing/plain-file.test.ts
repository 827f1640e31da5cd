import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createQuitBlockers } from '../core/quit-blockers';
import type { Settings } from '../core/settings-values';
import { openRecordings } from '../tests/captures';
import { createPlainFiles } from './plain-file';
import { createSharesUnderWay } from './shares-under-way';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-plain-file-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test('shows the user where a file was saved, but not in a call that has begun meanwhile', async () => {
  const { library, recordings, settings, catalogue } = await openRecordings({
    folder,
    library: join(folder, 'library'),
  });
  mkdirSync(join(folder, 'library', 'videos'), { recursive: true });
  writeFileSync(join(folder, 'library', 'videos', 'offer.mp4'), 'film');
  await catalogue.run(
    `INSERT INTO recordings (id, title, created_at, duration_ms, mime_type, storage_mode, video_key)
     VALUES ('offer', 'Offer', '2026-03-12', 1000, 'video/mp4', 'local', 'videos/offer.mp4')`,
  );
  const revealed: string[] = [];
  let isCalling = false;
  const { saveFile } = createPlainFiles({
    settings: () => settings() as Settings,
    libraryContext: library.libraryContext,
    recordings,
    findMeeting: async () => null,
    underWay: createSharesUnderWay(createQuitBlockers()),
    folder: () => join(folder, 'Videos'),
    revealFile: async (path) => void revealed.push(path),
    recorderIsUp: () => isCalling,
  });
  const saved = join(folder, 'Videos', await saveFile('offer'));
  isCalling = true;
  await saveFile('offer');
  expect(revealed).toEqual([saved]);
  expect(readFileSync(saved, 'utf8')).toBe('film');
  await catalogue.close();
});
