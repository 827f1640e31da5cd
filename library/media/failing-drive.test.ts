// After a read error, FFmpeg exits with 0 and leaves an incomplete file.
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { startCaptures } from '../../tests/captures';
import { failDriveOf } from '../../tests/failing-drive';
import { makeMedia } from '../../tests/media';
import { ensureSeekableMedia, probeDurationMs } from './media-tools';

type Jobs = Awaited<ReturnType<typeof startCaptures>>['mp4Jobs'];

test.each<[of: string, file: string, replace: (jobs: Jobs, path: string) => Promise<unknown>]>([
  ['a recording', 'videos/Demo.webm', (jobs) => jobs.enqueueLibraryMp4('demo')],
  ['a meeting', 'Meetings/Weekly/video.webm', (jobs, path) => jobs.convertMeetingVideoToMp4(dirname(path))],
  ['an audio recording', 'Meetings/Weekly/audio.webm', (_, path) => ensureSeekableMedia(path)],
])("doesn't replace %s by the part of it that could be read", async (_of, file, replace) => {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-unreadable-'));
  const library = join(folder, 'library');
  const path = makeMedia(join(library, file), { seconds: 6, streamed: true, picture: !file.includes('audio') });
  const { catalogue, recordings, mp4Jobs } = await startCaptures({ folder, library });
  const row = { id: 'demo', title: 'Demo', mime_type: 'video/webm', video_key: file, video_path: path };
  await catalogue.run(
    `INSERT INTO recordings (${Object.keys(row)}) VALUES (${Object.keys(row).map(() => '?')})`,
    Object.values(row),
  );
  vi.spyOn(console, 'warn').mockReturnValue();
  await failDriveOf(path);
  await replace(mp4Jobs, path).catch(() => {});
  vi.unstubAllEnvs();

  expect(readdirSync(dirname(path))).toEqual([file.replace(/.*\//, '')]);
  expect(await probeDurationMs(path)).toBeGreaterThan(5_900);
  // Its stored length doesn't get shorter either.
  expect((await recordings.recordingRowById('demo'))?.duration_ms).toBeFalsy();
  await catalogue.close();
  rmSync(folder, { recursive: true });
});
