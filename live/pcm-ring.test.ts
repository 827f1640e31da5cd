import { expect, test } from 'vitest';
import { createPcmRing } from './pcm-ring';

/** Pieces of 100 ms, filled with one value. */
const piece = (value: number, pieces = 1) => new Uint8Array(3200 * pieces).fill(value);

test('keeps the newest audio and knows where it begins', () => {
  const ring = createPcmRing();
  for (let i = 0; i < 600; i += 1) ring.append(piece(i % 250));
  expect([ring.pcm().length, ring.startMs(), ring.pcm()[0]]).toEqual([1_920_000, 0, 0]);
  ring.append(piece(251));
  expect([ring.pcm().length, ring.startMs(), ring.pcm()[0], ring.pcm().at(-1)]).toEqual([1_920_000, 100, 1, 251]);

  ring.append(piece(252), 30_000);
  expect([ring.pcm().length, ring.startMs()]).toEqual([960_000, 30_200]);
  expect([...ring.pcm().subarray(-6401, -6399), ring.pcm().at(-1)]).toEqual([599 % 250, 251, 252]);

  ring.append(new Uint8Array(0), 30_000);
  ring.append(piece(253, 20), 500);
  expect([ring.pcm().length, ring.startMs(), ring.pcm()[0]]).toEqual([32_000, 61_200, 253]);
});

test('begins at the offset of the first piece if transcription starts late', () => {
  const ring = createPcmRing();
  for (const offsetMs of [95_000, 95_100]) ring.append(piece(1), 60_000, offsetMs);
  expect(ring.startMs()).toBe(95_000);
});
