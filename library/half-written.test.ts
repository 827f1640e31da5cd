import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { createHeader } from './encryption/encrypted-container';
import { removeHalfWritten } from './half-written';

const deleting = vi.hoisted(() => ({ begins: (_path: string) => {} }));
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const rm: typeof real.rm = (...given) => {
    deleting.begins(String(given[0]));
    return real.rm(...given);
  };
  return { ...real, rm };
});

test('deletes only what a killed run had begun to write', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-half-'));
  const begun = [
    ...['library/videos/a.json.tmp', 'library/videos/.a.mp4.tavlo-part', 'library/videos/a.mp4.tmp'],
    ...['library/thumbs/a.jpg.tmp', 'library/thumbs/.file-89ab.jpg', 'library/keys/0123.tmp', 'data/deks/4567.bin.new'],
    ...['library/exports/.a.mp4.tavlo-part', 'library/videos/.a-library.mp4'],
    ...['library/videos/.b-library.mp4.copy.mp4', 'library/videos/.b-library.mp4.part.mp4'],
    ...['library/Meetings/Review/video.packed.mp4', 'library/Meetings/Review/audio.webm.seek.webm'],
    ...['library/AI/Review/.audio.webm-ai-1.tavlo-part', '.Review.mp4-work.tavlo-part'],
  ];
  const kept = [
    'library/videos/a.mp4',
    'library/videos/my-library.mp4',
    'library/videos/download.mp4.tmp',
    'data/deks/4567.bin',
    'library/notes.tmp',
    'library/videos/video.packed.mp4',
    'library/Meetings/Review/video.webm',
    'list.json.tmp',
  ];
  for (const name of [...begun, ...kept]) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), name.includes('/a.mp4') ? createHeader('ann').header : 'half');
  }
  // The program writes this one again just before the first half is deleted.
  const again = 'library/videos/a.json.tmp';
  writeFileSync(join(folder, again), 'first');
  // File times advance in steps.
  await wait(20);
  const startedAt = Date.now();
  vi.spyOn(process, 'uptime').mockImplementation(() => (Date.now() - startedAt) / 1_000);
  await wait(20);
  // This file is being written right now, and its date was set back.
  const underWay = 'library/videos/b.json.tmp';
  writeFileSync(join(folder, underWay), 'half');
  utimesSync(join(folder, underWay), 1, 1);
  deleting.begins = (path) => {
    if (readFileSync(path, 'utf8') === 'first') writeFileSync(join(folder, again), 'second');
  };
  await removeHalfWritten(join(folder, 'library'), join(folder, 'data'), folder);
  const left = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  expect(left.filter((name) => statSync(join(folder, name)).isFile()).sort()).toEqual(
    [...kept, underWay, again].sort(),
  );
  rmSync(folder, { recursive: true });
});
