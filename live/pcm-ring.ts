import { BYTES_PER_SAMPLE, SAMPLE_RATE } from '../speech/pcm';

const LEAST_RETENTION_MS = 1000;

const bytesForMs = (ms: number) => Math.round((SAMPLE_RATE * ms) / 1000) * BYTES_PER_SAMPLE;
const msOfBytes = (bytes: number) => Math.round((bytes / BYTES_PER_SAMPLE / SAMPLE_RATE) * 1000);

/** Keeps the newest live audio, in a buffer that doesn't grow with the length of the meeting. */
export function createPcmRing() {
  /** The audio is at the end of this buffer. */
  let store = new Uint8Array(0);
  let used = 0;
  let startMs = 0;

  const held = () => store.subarray(store.length - used);

  /** Forgets all but the newest bytes. */
  function keep(bytes: number) {
    startMs += msOfBytes(used - bytes);
    used = bytes;
  }

  return {
    /** The offset of the first piece says where in the capture the audio begins. All others follow without a gap. */
    append(chunk: Uint8Array, retentionMs = 60_000, offsetMs = 0) {
      if (!chunk.length) return;
      if (!used) startMs = offsetMs;
      const capacity = bytesForMs(Math.max(LEAST_RETENTION_MS, retentionMs));
      if (store.length !== capacity) {
        const resized = new Uint8Array(capacity);
        keep(Math.min(used, capacity));
        resized.set(held(), capacity - used);
        store = resized;
      }
      const fresh = chunk.subarray(-capacity);
      keep(Math.min(used, capacity - fresh.length));
      store.copyWithin(capacity - fresh.length - used, capacity - used);
      store.set(fresh, capacity - fresh.length);
      used += fresh.length;
      startMs += msOfBytes(chunk.length - fresh.length);
    },
    /** The next piece changes this audio, so callers that need it for longer must copy it. */
    pcm: held,
    /** Where in the capture the audio begins. */
    startMs: () => startMs,
  };
}
