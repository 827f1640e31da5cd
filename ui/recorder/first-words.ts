import { computeRms } from './audio-graph';

/** How much too loud the first word can be, and how fast the browser corrects that while somebody speaks. */
const TOO_LOUD_DB = 12;
const CORRECTED_DB_PER_S = 6;
/** Once the browser has found the right gain, syllables are rarely louder than this. */
const LOUDEST_DB = -15;
/** Quieter sounds are noises or pauses, during which the browser corrects nothing. */
const SPEECH_DB = -27;
/** The level falls only this fast, so that the volume stays even from syllable to syllable. */
const FALLS_DB_PER_S = 30;

const decibels = (level: number) => 20 * Math.log10(level);

/**
 * Returns a function that turns down the first words, piece by piece. The browser's gain control starts with the gain
 * for a quiet microphone, and needs two seconds of speech to lower it for others. Until then, they are too loud. Quiet
 * microphones stay as they are.
 */
export function createFirstWordsLimiter() {
  let excessDb = TOO_LOUD_DB;
  let levelDb = Number.NEGATIVE_INFINITY;
  let gain = 1;

  return (planes: Float32Array[], sampleRate: number): Float32Array[] => {
    const [first] = planes;
    if (!first || (excessDb === 0 && gain === 1)) return planes;
    const seconds = first.length / sampleRate;
    levelDb = Math.max(decibels(computeRms(first)), levelDb - FALLS_DB_PER_S * seconds);
    if (levelDb > SPEECH_DB) excessDb = Math.max(0, excessDb - CORRECTED_DB_PER_S * seconds);
    const before = gain;
    gain = 10 ** (-Math.max(0, Math.min(excessDb, levelDb - LOUDEST_DB)) / 20);
    // Changes over the length of a piece, so that nobody hears a click.
    return planes.map((plane) => plane.map((sample, at) => sample * (before + ((gain - before) * at) / plane.length)));
  };
}
