import { open } from 'node:fs/promises';
import { BYTES_PER_SAMPLE, SAMPLE_RATE, wavHeader } from './pcm';

/** The samples of a recording. They are read in parts, because an hour of them takes 115 MB. */
export type WavAudio = { samples: number; read: (from: number, to: number) => Promise<Uint8Array> };

/** The content of a file or of a buffer. */
export type Bytes = { size: number; read: (offset: number, length: number) => Promise<Buffer> };

const PCM = 1;
const EXTENSIBLE = 0xfffe;

/** Finds the samples in a WAV file. Without a WAV header, the whole content is taken as samples. */
export async function pcmFromWav({ size, read }: Bytes): Promise<WavAudio> {
  const head = await read(0, Math.min(12, size));
  if (size < 12 || head.toString('latin1', 0, 4) !== 'RIFF') return samplesOf([{ offset: 0, length: size }], read);
  if (head.toString('latin1', 8, 12) !== 'WAVE') throw new Error('Invalid WAV container');

  let isOurFormat = false;
  const data: Chunk[] = [];
  let at = 12;
  while (size - at >= 8) {
    const header = await read(at, 8);
    const [name, length, offset] = [header.toString('latin1', 0, 4), header.readUInt32LE(4), at + 8];
    if (offset + length > size) throw new Error('Truncated WAV chunk');
    if (name === 'fmt ') isOurFormat = isMono16kHz(await read(offset, Math.min(40, length)));
    if (name === 'data' && length % BYTES_PER_SAMPLE !== 0) throw new Error('Invalid WAV audio data');
    if (name === 'data') data.push({ offset, length });
    at = offset + length + (length % 2);
  }
  if (!isOurFormat) throw new Error('Expected mono 16 kHz, 16-bit PCM WAV for speech backfill');
  if (!data.length) throw new Error('Missing WAV audio data');
  return samplesOf(data, read);
}

function isMono16kHz(format: Buffer): boolean {
  if (format.length < 16) throw new Error('Invalid WAV format');
  const code = format.readUInt16LE(0);
  const coding = code === EXTENSIBLE && format.length >= 40 ? format.readUInt16LE(24) : code;
  const [channels, rate, bits] = [format.readUInt16LE(2), format.readUInt32LE(4), format.readUInt16LE(14)];
  return coding === PCM && channels === 1 && rate === SAMPLE_RATE && bits === 8 * BYTES_PER_SAMPLE;
}

type Chunk = { offset: number; length: number };

function samplesOf(chunks: readonly Chunk[], read: Bytes['read']): WavAudio {
  const bytes = chunks.reduce((sum, { length }) => sum + length, 0);
  return {
    samples: Math.floor(bytes / BYTES_PER_SAMPLE),
    async read(from, to) {
      const pieces: Buffer[] = [];
      let before = 0;
      for (const { offset, length } of chunks) {
        const start = Math.max(0, from * BYTES_PER_SAMPLE - before);
        const end = Math.min(length, to * BYTES_PER_SAMPLE - before);
        if (end > start) pieces.push(await read(offset + start, end - start));
        before += length;
      }
      return Buffer.concat(pieces);
    },
  };
}

export async function openWavAudio(path: string): Promise<WavAudio & { close: () => Promise<void> }> {
  const file = await open(path, 'r');
  try {
    const audio = await pcmFromWav({
      size: (await file.stat()).size,
      async read(offset, length) {
        const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, offset);
        return buffer.subarray(0, bytesRead);
      },
    });
    return { ...audio, close: () => file.close() };
  } catch (error) {
    await file.close();
    throw error;
  }
}

const COPIED_AT_ONCE = 60 * SAMPLE_RATE;

/** Writes a part of the audio to a WAV file that only the user can read. */
export async function writeWavPart({ read }: WavAudio, from: number, to: number, path: string): Promise<void> {
  const file = await open(path, 'w', 0o600);
  try {
    await file.writeFile(wavHeader((to - from) * BYTES_PER_SAMPLE));
    for (let at = from; at < to; at += COPIED_AT_ONCE) {
      await file.writeFile(await read(at, Math.min(to, at + COPIED_AT_ONCE)));
    }
  } finally {
    await file.close();
  }
}
