import { createInterpolation, REACH } from './interpolation';

/** Opus would convert any rate that it doesn't support to this one anyway. */
export const SOUND_RATE = 48_000;
export const CHANNELS = 2;

const LENGTH = 8 * SOUND_RATE;
/** How many samples of a piece are kept, to join the next piece to them. */
const KEPT = 2 * REACH + 1;
const LONGEST_PIECE = SOUND_RATE;

/** A larger difference can't come from an inaccurate clock, so some sound is missing. */
const GAP = 0.06 * SOUND_RATE;
/**
 * How long a difference between the clocks has to last until it fully counts. On a busy computer, the reported times of
 * the pieces are off by up to twenty milliseconds for seconds, although their samples follow each other without a gap.
 * Differences below `NEARLY` are ignored.
 */
const BELIEVED_AFTER_S = 10;
const NEARLY = 0.005 * SOUND_RATE;
const BACK_WITHIN = 10 * SOUND_RATE;
/** How much faster or slower a sound may be played to catch up. Nobody hears this difference. */
const MOST_STRETCH = 0.002;

export type SoundPiece = { atMs: number; planes: Float32Array<ArrayBuffer>[] };

type Source = {
  sampleRate: number;
  valueAt: ReturnType<typeof createInterpolation>;
  /** The position of the next sample that it delivers. */
  next: number;
  /** The position up to which its sound has been written. */
  written: number;
  /** How much `next` is too early, as an average over this many `pieces`. */
  late: number;
  pieces: number;
  /** The last samples of the previous piece, to join the next one to them. */
  last: Float32Array[];
};

/**
 * Mixes the sounds of several devices, each at the time at which it was captured. Just counting samples would let sound
 * and picture drift apart: the clocks of the devices differ from the computer's, and a busy computer loses some
 * samples.
 */
export function createSoundTimeline(startMs: number) {
  const placeOf = (atMs: number) => (atMs * SOUND_RATE) / 1000;
  const sum = Array.from({ length: CHANNELS }, () => new Float32Array(LENGTH));
  const sources = new Map<string, Source>();
  let taken = Math.round(placeOf(startMs));

  function sourceFor(name: string, sampleRate: number, place: number): Source {
    const known = sources.get(name);
    if (known?.sampleRate === sampleRate && Math.abs(place - known.next) <= GAP) return known;
    const next = Math.round(place);
    const valueAt =
      known?.sampleRate === sampleRate ? known.valueAt : createInterpolation(Math.min(1, SOUND_RATE / sampleRate));
    const last = Array.from({ length: CHANNELS }, () => new Float32Array(KEPT));
    const source = {
      sampleRate,
      valueAt,
      next,
      written: Math.ceil(next - (REACH * SOUND_RATE) / sampleRate),
      late: 0,
      pieces: 0,
      last,
    };
    sources.set(name, source);
    return source;
  }

  return {
    /**
     * Adds a piece of sound. Returns the time up to which the sound of this device is complete: the last few samples
     * wait for the next piece.
     */
    add(name: string, planes: Float32Array[], sampleRate: number, atMs: number): number {
      const place = placeOf(atMs);
      const source = sourceFor(name, sampleRate, place);
      const given = planes[0]?.length ?? 0;
      source.pieces += 1;
      const trust = Math.max(1 / source.pieces, given / sampleRate / BELIEVED_AFTER_S);
      source.late += (place - source.next - source.late) * trust;
      const pull = Math.abs(source.late) < NEARLY ? 0 : source.late / BACK_WITHIN;
      const step = (SOUND_RATE / sampleRate) * (1 + Math.max(-MOST_STRETCH, Math.min(MOST_STRETCH, pull)));
      const start = source.next - KEPT * step;
      const end = Math.floor(start + (given + KEPT - REACH) * step);
      sum.forEach((channel, number) => {
        const samples = new Float32Array(KEPT + given);
        samples.set(source.last[number] as Float32Array);
        samples.set((planes[number] ?? planes[0]) as Float32Array, KEPT);
        source.last[number] = samples.slice(given);
        const from = Math.max(source.written, taken);
        for (let at = from; at < Math.min(end, taken + LENGTH); at += 1) {
          const slot = at % LENGTH;
          channel[slot] = (channel[slot] as number) + source.valueAt(samples, (at - start) / step);
        }
      });
      source.written = Math.max(source.written, end);
      source.next += given * step;
      return (source.written * 1000) / SOUND_RATE;
    },

    /**
     * Returns the next piece of the sound before the given time, or null if all of it has been taken. Nothing can be
     * added to that piece any more.
     */
    take(untilMs: number): SoundPiece | null {
      const length = Math.min(LONGEST_PIECE, Math.round(placeOf(untilMs)) - taken);
      if (length <= 0) return null;
      const start = taken;
      taken += length;
      const planes = sum.map((channel) => {
        const piece = new Float32Array(length);
        for (let index = 0; index < length; index += 1) {
          const slot = (start + index) % LENGTH;
          piece[index] = channel[slot] as number;
          channel[slot] = 0;
        }
        return piece;
      });
      return { atMs: (start * 1000) / SOUND_RATE, planes };
    },
  };
}
