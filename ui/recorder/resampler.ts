/** The rate at which speech is transcribed. */
export const LIVE_SAMPLE_RATE = 16_000;

export type Resample = (block: Float32Array) => Float32Array;

/** Converts the blocks of a stream to another sample rate, as if they were one long block. */
export function createResampler(inputRate: number, outputRate = LIVE_SAMPLE_RATE): Resample {
  const ratio = inputRate / outputRate;
  if (!Number.isFinite(ratio) || ratio <= 0) throw new Error('Invalid audio sample rate');
  if (ratio === 1) return (block) => block.slice();

  let kept = new Float32Array(0);
  /** Positions in the whole stream: of the first kept sample, and of the next sample to return. */
  let keptAt = 0;
  let nextOutput = 0;

  return (block) => {
    const samples = new Float32Array(kept.length + block.length);
    samples.set(kept);
    samples.set(block, kept.length);
    const lastAt = keptAt + samples.length - 1;
    const count = Math.max(0, Math.floor(lastAt / ratio) - nextOutput + 2);
    const made = new Float32Array(count);
    let length = 0;
    for (; nextOutput * ratio <= lastAt; nextOutput += 1) {
      const place = nextOutput * ratio - keptAt;
      const before = Math.floor(place);
      const from = samples[before] ?? 0;
      const to = samples[Math.min(samples.length - 1, before + 1)] ?? from;
      made[length] = from + (to - from) * (place - before);
      length += 1;
    }
    const used = Math.min(samples.length, Math.max(0, Math.floor(nextOutput * ratio) - keptAt));
    kept = samples.slice(used);
    keptAt += used;
    return made.subarray(0, length);
  };
}
