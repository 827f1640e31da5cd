import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { failDriveOf } from '../tests/failing-drive';
import { loudness, makeMedia, soundWithout } from '../tests/media';
import { extractSound } from './extract-sound';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-sound-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('keeps the time of speech that follows a gap in the sound', async () => {
  const film = makeMedia(join(folder, 'film.mp4'), { seconds: 6, also: ['-af', soundWithout(1, 4)] });
  const wav = join(folder, 'film.wav');
  expect(await extractSound(film, wav)).toBe(true);
  const heard = ['0', '2', '5'].map((from) => loudness(wav, '-ss', from, '-t', '0.9') > -30);
  expect(heard).toEqual([true, false, true]);
});

test("loses only the damaged part of a sound, and fails if the drive can't read the whole file", async () => {
  const film = makeMedia(join(folder, 'damaged.mp4'), { seconds: 6 });
  const bytes = readFileSync(film);
  writeFileSync(film, bytes.fill(0, 40_000, 45_000));
  const wav = join(folder, 'damaged.wav');
  expect(await extractSound(film, wav)).toBe(true);
  expect(loudness(wav, '-ss', '5')).toBeGreaterThan(-30);

  const recorded = makeMedia(join(folder, 'recorded.webm'), { seconds: 6, streamed: true });
  await failDriveOf(recorded);
  await expect(extractSound(recorded, wav)).rejects.toMatchObject({ code: 'SOUND_UNREADABLE' });
  vi.unstubAllEnvs();
});

test("doesn't fill the disk with the silence of a file that has pauses of hours", async () => {
  const jumps = 'asetpts=PTS+floor(T)*600/TB';
  const film = makeMedia(join(folder, 'pauses.webm'), { seconds: 9, picture: false, also: ['-af', jumps] });
  const wav = join(folder, 'pauses.wav');
  await expect(extractSound(film, wav, undefined, 1e6)).rejects.toMatchObject({ code: 'SOUND_UNREADABLE' });
  expect(statSync(wav).size).toBeLessThan(2e6);
});
