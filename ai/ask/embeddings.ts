import { createHash } from 'node:crypto';
import { appendFile, mkdir, readFile, rm, truncate } from 'node:fs/promises';
import { dirname } from 'node:path';

/** How many numbers are stored for each meaning. */
export const DIMENSIONS = 256;
const KEY_BYTES = 20;
const RECORD_BYTES = KEY_BYTES + DIMENSIONS * Float32Array.BYTES_PER_ELEMENT;

/** At most this many summaries are searched by their meaning. */
export const MAX_EMBEDDINGS = 5000;

const keyOf = (text: string) => createHash('sha1').update(text).digest('hex');

/** Stores the meanings of texts in a file, because the model needs a good part of a second to read a summary. */
export function createEmbeddingCache(file: string) {
  const known = new Map<string, Float32Array>();
  let opened: Promise<void> | null = null;

  async function readAll() {
    const data = await readFile(file).catch(() => Buffer.alloc(0));
    const whole = data.length - (data.length % RECORD_BYTES);
    for (let at = 0; at < whole; at += RECORD_BYTES) {
      const numbers = Uint8Array.prototype.slice.call(data, at + KEY_BYTES, at + RECORD_BYTES);
      known.set(data.toString('hex', at, at + KEY_BYTES), new Float32Array(numbers.buffer));
    }
    // The last record is incomplete if the power failed while it was written.
    if (whole < data.length) await truncate(file, whole);
  }

  return {
    /** Has to be awaited before the other functions are called. */
    open() {
      opened ??= readAll();
      return opened;
    },

    of: (text: string): Float32Array | undefined => known.get(keyOf(text)),

    async add(text: string, meaning: Float32Array) {
      const key = keyOf(text);
      // Most of them belong to summaries that have changed since.
      if (known.size > MAX_EMBEDDINGS) {
        known.clear();
        await rm(file, { force: true });
      }
      known.set(key, meaning);
      await mkdir(dirname(file), { recursive: true });
      await appendFile(file, Buffer.concat([Buffer.from(key, 'hex'), Buffer.from(meaning.buffer)]), { mode: 0o600 });
    },
  };
}
