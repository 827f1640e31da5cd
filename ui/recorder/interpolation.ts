/** How many samples on each side contribute to an interpolated value. */
export const REACH = 16;
const PHASES = 1024;

/**
 * Creates a function that returns the value of a sound between two samples. `bandwidth` is the part of its frequencies
 * to keep: a lower sample rate can't hold the highest ones.
 */
export function createInterpolation(bandwidth = 1) {
  const weights = new Float32Array((PHASES + 1) * 2 * REACH);
  for (let phase = 0; phase <= PHASES; phase += 1) {
    for (let tap = 0; tap < 2 * REACH; tap += 1) {
      const distance = tap - (REACH - 1) - phase / PHASES;
      const wave = Math.PI * distance * bandwidth;
      const fading = Math.cos((Math.PI * distance) / (2 * REACH)) ** 2;
      weights[phase * 2 * REACH + tap] = (wave === 0 ? 1 : Math.sin(wave) / wave) * bandwidth * fading;
    }
  }

  return (samples: Float32Array, at: number): number => {
    const before = Math.floor(at);
    const phase = Math.round((at - before) * PHASES);
    if (phase === 0 && bandwidth === 1) return samples[before] as number;
    const first = before - REACH + 1;
    const row = phase * 2 * REACH;
    let value = 0;
    for (let tap = 0; tap < 2 * REACH; tap += 1) {
      value += (samples[first + tap] as number) * (weights[row + tap] as number);
    }
    return value;
  };
}
