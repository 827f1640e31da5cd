/** The audio format of the speech tools: 16 kHz, mono, 16-bit signed little-endian. */
export const SAMPLE_RATE = 16_000;
export const BYTES_PER_SAMPLE = 2;

const HEADER_BYTES = 44;

/** Only needs the length in bytes, so it also works for audio that isn't in memory. */
export const pcmDurationMs = ({ length }: { length: number }) =>
  Math.round((Math.floor(length / BYTES_PER_SAMPLE) / SAMPLE_RATE) * 1000);

/** Returns the loudness as the root mean square of the samples; 0 if there are none. */
export function pcmLevel(pcm: Uint8Array): number {
  const samples = Math.floor(pcm.length / BYTES_PER_SAMPLE);
  const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength);
  let sum = 0;
  for (let i = 0; i < samples; i += 1) sum += view.getInt16(i * BYTES_PER_SAMPLE, true) ** 2;
  return samples === 0 ? 0 : Math.sqrt(sum / samples);
}

/** Returns the beginning of a WAV file with this many bytes of samples. */
export function wavHeader(bytes: number, sampleRate = SAMPLE_RATE): Buffer {
  const header = Buffer.alloc(HEADER_BYTES);
  header.write('RIFF', 0, 'latin1');
  header.writeUInt32LE(HEADER_BYTES - 8 + bytes, 4);
  header.write('WAVEfmt ', 8, 'latin1');
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(sampleRate, 24);
  header.writeUInt32LE(sampleRate * BYTES_PER_SAMPLE, 28);
  header.writeUInt16LE(BYTES_PER_SAMPLE, 32);
  header.writeUInt16LE(8 * BYTES_PER_SAMPLE, 34);
  header.write('data', 36, 'latin1');
  header.writeUInt32LE(bytes, 40);
  return header;
}

/** Returns the content of a WAV file with these samples. */
export const pcmToWav = (pcm: Uint8Array, sampleRate = SAMPLE_RATE): Buffer =>
  Buffer.concat([wavHeader(pcm.length, sampleRate), pcm]);
