import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { loudness, makeMedia, soundWithout } from '../tests/media';
import { extractSound } from './extract-sound';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-sound-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('what is said after a hole in the sound keeps its time', async () => {
  const film = makeMedia(join(folder, 'film.mp4'), { seconds: 6, also: ['-af', soundWithout(1, 4)] });
  const wav = join(folder, 'film.wav');
  expect(await extractSound(film, wav)).toBe(true);
  const heard = ['0', '2', '5'].map((from) => loudness(wav, '-ss', from, '-t', '0.9') > -30);
  expect(heard).toEqual([true, false, true]);
});
