import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { makeMedia, soundWithout } from '../../tests/media';
import { servePlainMedia } from '../../tests/plain-media';
import { mediaUrl, peaksSource } from './media-url';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-peaks-'));
afterAll(() => rmSync(folder, { recursive: true }));

const server = servePlainMedia(folder);
async function peaksOf(path: string, count: number) {
  const url = new URL(peaksSource(mediaUrl(path), count), 'http://tavlo.localhost');
  const { status, body } = await server.serveMediaRequest({ url });
  return status === 200 ? (JSON.parse(String(body)) as number[]) : status;
}

test.each(['webm', 'mp4'])('tells a page how loud each part of a %s is', async (kind) => {
  const loudness = "volume='if(lt(t,2),0,if(lt(t,4),2,4))':eval=frame";
  const also = ['-af', `${loudness},${soundWithout(0.5, 1.5)}`];
  const film = makeMedia(join(folder, `film.${kind}`), { seconds: 6, streamed: kind === 'webm', also });
  const [silence = 1, tone = 0, loud = 0, ...more] = (await peaksOf(film, 3)) as number[];
  expect(more).toEqual([]);
  expect(silence).toBeLessThan(0.1);
  expect(tone).toBeCloseTo(0.25, 1);
  expect(loud).toBeCloseTo(0.5, 1);
});

test('a film without sound has no waveform', async () => {
  expect(await peaksOf(makeMedia(join(folder, 'silent.mp4'), { sound: false }), 3)).toBe(404);
});
