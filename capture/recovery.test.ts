import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { startCaptures } from '../tests/captures';
import { childModule } from '../tests/child-module';
import { makeMedia } from '../tests/media';

const systemFolder = tmpdir();
const folders: string[] = [];

function newFolder(below = systemFolder) {
  folders.push(mkdtempSync(join(below, 'tavlo-recovery-')));
  return folders.at(-1) as string;
}

beforeEach(() => {
  // The working folder lies there; no test may see the folders of another.
  process.env.TMPDIR = newFolder();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterAll(() => {
  process.env.TMPDIR = systemFolder;
  for (const folder of folders) rmSync(folder, { recursive: true, force: true });
});

function durationOf(path: string): number {
  const values = ['-v', 'error', '-count_packets', '-select_streams', 'v', '-show_entries', 'stream=nb_read_packets'];
  return Number(execFileSync('ffprobe', [...values, '-of', 'csv=p=0', path], { encoding: 'utf8' }).trim());
}

test('whenever the program is killed, each take is in the library once, and plays', async () => {
  const child = await childModule(join(__dirname, '..', 'tests', 'record-until-killed.ts'));
  const sample = makeMedia(join(newFolder(), 'sample.webm'), { seconds: 3, streamed: true });
  // A library on another disk, as usual where temporary files are kept in memory.
  const otherDisk = existsSync('/dev/shm') ? '/dev/shm' : systemFolder;
  for (const library of [newFolder(), newFolder(otherDisk)]) {
    const folder = newFolder();
    const taken = new Set<string>();
    for (let round = 0; round < 12; round += 1) {
      const recorder = child.start(folder, library, sample);
      let output = '';
      recorder.stdout?.on('data', (text) => {
        output += text;
      });
      await once(recorder.stdout ?? recorder, 'data');
      await wait(Math.random() * 400);
      recorder.kill('SIGKILL');
      await once(recorder, 'close');
      for (const [id] of output.matchAll(/^[0-9a-f-]{36}$/gm)) taken.add(id);
    }

    const { captures, catalogue, recordings, mp4Jobs, told } = await startCaptures(
      { folder, library },
      { after: { enqueueLibraryMp4: (id) => mp4Jobs.enqueueLibraryMp4(id) } },
    );
    await captures.recoverOrphanScreenStagingDirs();
    mp4Jobs.resumePendingMp4Jobs();
    await vi.waitFor(() => expect(readdirSync(join(folder, 'mp4-jobs'))).toEqual([]), 20_000);

    const listed = await recordings.listRecordings();
    expect(new Set(listed.map(({ id }) => id)).size).toBe(listed.length);
    expect(listed.map(({ id }) => id)).toEqual(expect.arrayContaining([...taken]));
    expect(readdirSync(join(library, 'videos')).filter((name) => /(mp4|webm)$/.test(name))).toHaveLength(listed.length);
    for (const { id, video_path, duration_ms } of listed) {
      expect(durationOf(video_path)).toBeGreaterThan(2);
      expect(duration_ms).toBeGreaterThan(0);
    }
    expect(taken.size).toBeGreaterThan(12);
    await catalogue.close();
    void told;
  }
  child.remove();
}, 120_000);
