import { expect, test } from 'vitest';
import { pcmToWav } from './pcm';
import { pcmFromWav } from './wav-audio';

const samples = Buffer.from(Int16Array.from([1, 2, 3, 4]).buffer);
const chunk = (name: string, data: Buffer) => {
  const header = Buffer.from(`${name}....`);
  header.writeUInt32LE(data.length, 4);
  return Buffer.concat([header, data, Buffer.alloc(data.length % 2)]);
};
const riff = (...chunks: Buffer[]) => Buffer.concat([Buffer.from('RIFF....WAVE'), ...chunks]);
const format = pcmToWav(samples).subarray(12, 36);
const open = (bytes: Buffer) =>
  pcmFromWav({ size: bytes.length, read: async (offset, length) => bytes.subarray(offset, offset + length) });

const extensible = Buffer.alloc(40);
format.copy(extensible, 0, 8);
extensible.writeUInt16LE(0xfffe, 0);
extensible.writeUInt16LE(1, 24);

test.each([
  ['a plain file', pcmToWav(samples)],
  ['a file without a header', samples],
  [
    'a file with a note between two pieces of sound',
    riff(
      chunk('LIST', Buffer.from('odd')),
      format,
      chunk('data', samples.subarray(0, 4)),
      chunk('data', samples.subarray(4)),
    ),
  ],
  ['a file with an extensible header', riff(chunk('fmt ', extensible), chunk('data', samples))],
])('reads samples from %s', async (_, bytes) => {
  const audio = await open(bytes);
  expect([audio.samples, await audio.read(1, 3)]).toEqual([4, samples.subarray(2, 6)]);
});

test.each([
  ['Expected mono 16 kHz, 16-bit PCM WAV for speech backfill', pcmToWav(samples, 44_100)],
  ['Truncated WAV chunk', pcmToWav(samples).subarray(0, 50)],
  ['Missing WAV audio data', riff(format)],
  ['Invalid WAV audio data', riff(format, chunk('data', Buffer.from('odd')))],
  ['Invalid WAV container', Buffer.from('RIFF....AVI LIST')],
])('rejects a file with the error "%s"', async (message, bytes) => {
  await expect(open(bytes)).rejects.toThrow(message);
});
