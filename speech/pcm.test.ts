import { expect, test } from 'vitest';
import { pcmToWav } from './pcm';

test('writes the audio format into the header of a WAV file', () => {
  const wav = pcmToWav(new Uint8Array(3200).fill(7));
  const header = new DataView(wav.buffer, wav.byteOffset, 44);
  expect(wav.toString('latin1', 0, 4) + wav.toString('latin1', 8, 16) + wav.toString('latin1', 36, 40)).toBe(
    'RIFFWAVEfmt data',
  );
  expect([4, 16, 24, 28, 40].map((at) => header.getUint32(at, true))).toEqual([3236, 16, 16_000, 32_000, 3200]);
  expect([20, 22, 32, 34].map((at) => header.getUint16(at, true))).toEqual([1, 1, 2, 16]);
  expect(wav.subarray(44).every((byte) => byte === 7) && wav.length === 3244).toBe(true);
});
