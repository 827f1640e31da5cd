import { computeRms } from './audio-graph';

/** A louder input is in use. If nothing is plugged in, there is only some noise. */
const IN_USE = 0.002;
/** In a stereo microphone, each side hears every sound, so this is far more than their levels ever differ. */
const FAR_LOUDER = 30;
const LEVEL_OVER_S = 0.1;

/**
 * Returns a function that moves a one-sided sound into the middle, piece by piece. A sound card with two inputs
 * delivers a microphone in its first input only on the left. As soon as both inputs are in use, their sound stays as it
 * is: it comes from a stereo microphone, or from two people.
 */
export function createCentring() {
  const power = [0, 0] as [number, number];
  let used: 0 | 1 | undefined;
  let isAlone = true;
  /** How much of the other side is replaced. It changes over a whole piece, so that nobody hears a click. */
  let part = 0;

  function hear(planes: Float32Array[], sampleRate: number) {
    for (const side of [0, 1] as const) {
      const plane = planes[side] as Float32Array;
      const trust = Math.min(1, plane.length / sampleRate / LEVEL_OVER_S);
      power[side] += (computeRms(plane) ** 2 - power[side]) * trust;
    }
    const louder = power[1] > power[0] ? 1 : 0;
    const [quiet, loud] = [Math.sqrt(Math.min(...power)), Math.sqrt(Math.max(...power))];
    if (loud < IN_USE) return;
    used ??= louder;
    isAlone &&= louder === used && loud > FAR_LOUDER * quiet;
  }

  return (planes: Float32Array[], sampleRate: number): Float32Array[] => {
    if (planes.length !== 2) return planes;
    if (isAlone) hear(planes, sampleRate);
    const before = part;
    part = isAlone && used !== undefined ? 1 : 0;
    if (before + part === 0) return planes;
    const source = planes[used ?? 0] as Float32Array;
    return planes.map((plane) =>
      plane.map((sample, at) => {
        const replaced = before + ((part - before) * at) / plane.length;
        return sample + ((source[at] as number) - sample) * replaced;
      }),
    );
  };
}
