import { createResampler, LIVE_SAMPLE_RATE } from './resampler';

const LIVE_CHUNK_MS = 100;
const CHUNK_SAMPLES = Math.max(1, Math.round((LIVE_CHUNK_MS / 1000) * LIVE_SAMPLE_RATE));

/** Receives signed 16-bit little-endian samples, and their position in everything that was streamed. */
export type OnPcmChunk = (pcm: Uint8Array, offsetMs: number) => void;

export function floatToInt16(samples: Float32Array): Uint8Array {
  const pcm = new DataView(new ArrayBuffer(2 * samples.length));
  samples.forEach((sample, i) => {
    const clamped = Math.min(1, Math.max(-1, sample));
    pcm.setInt16(2 * i, clamped * (clamped < 0 ? 32_768 : 32_767), true);
  });
  return new Uint8Array(pcm.buffer);
}

/** Cuts a stream of sound into chunks without gaps. Pauses don't count, because nothing is sent during them. */
export function createPcmChunker(inputRate: number, onChunk: OnPcmChunk) {
  const resample = createResampler(inputRate);
  let unsent = new Float32Array(0);
  let sent = 0;

  function send(count: number) {
    const offsetMs = Math.round((sent / LIVE_SAMPLE_RATE) * 1000);
    sent += count;
    onChunk(floatToInt16(unsent.subarray(0, count)), offsetMs);
    unsent = unsent.slice(count);
  }

  return {
    push(block: Float32Array) {
      const samples = resample(block);
      const joined = new Float32Array(unsent.length + samples.length);
      joined.set(unsent);
      joined.set(samples, unsent.length);
      unsent = joined;
      while (unsent.length >= CHUNK_SAMPLES) send(CHUNK_SAMPLES);
    },
    flush() {
      if (unsent.length > 0) send(unsent.length);
    },
  };
}
