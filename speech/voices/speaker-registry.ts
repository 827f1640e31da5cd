/**
 * Recognises voices from one pass of live speaker separation to the next. Compares how their loudness changes during a
 * turn.
 */

import { BYTES_PER_SAMPLE } from '../pcm';

const FINGERPRINT_LENGTH = 32;
const SAME_VOICE_DISTANCE = 0.25;
/** A turn that is shorter than this says too little about a voice to count as a new one. */
const SHORTEST_NEW_VOICE_MS = 450;

export function pcmTurnFingerprint(pcm: Uint8Array): number[] {
  const samples = Math.floor(pcm.length / BYTES_PER_SAMPLE);
  const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength);
  const step = Math.max(1, Math.floor(samples / FINGERPRINT_LENGTH));
  const levels = Array.from({ length: FINGERPRINT_LENGTH }, (_, i) => {
    const end = Math.min(samples, (i + 1) * step);
    let sum = 0;
    for (let sample = i * step; sample < end; sample += 1) {
      sum += Math.abs(view.getInt16(sample * BYTES_PER_SAMPLE, true));
    }
    return end > i * step ? sum / (end - i * step) : 0;
  });
  return toUnitLength(levels);
}

function toUnitLength(vector: number[]): number[] {
  const length = Math.hypot(...vector) || 1;
  return vector.map((value) => value / length);
}

/** Returns a distance from 0 (same direction) to 1. Silence has a distance of 1 to everything. */
function cosineDistance(a: readonly number[], b: readonly number[]): number {
  if (!a.length || a.length !== b.length) return 1;
  const product = a.reduce((sum, value, i) => sum + value * (b[i] ?? 0), 0);
  return 1 - Math.min(1, Math.max(-1, product));
}

/** The average fingerprint of all turns of a voice, and their number. */
type Voice = { centroid: number[]; count: number };

function withHearing({ centroid, count }: Voice, fingerprint: readonly number[]): Voice {
  const average = centroid.map((value, i) => (value * count + (fingerprint[i] ?? 0)) / (count + 1));
  return { centroid: toUnitLength(average), count: count + 1 };
}

export function createSpeakerRegistry() {
  /** The index is the number of the speaker. */
  const voices: Voice[] = [];

  function nearestTo(fingerprint: number[]) {
    let nearest = { id: 0, distance: Number.POSITIVE_INFINITY };
    for (const [id, { centroid }] of voices.entries()) {
      const distance = cosineDistance(centroid, fingerprint);
      if (distance < nearest.distance) nearest = { id, distance };
    }
    return nearest;
  }

  return {
    speakerCount: () => voices.length,

    /** Returns the voice with this fingerprint. It may be a new one. */
    registerFingerprint(fingerprint: number[], turnMs = 0): { id: number; distance: number; created: boolean } {
      const { id, distance } = nearestTo(fingerprint);
      const known = voices[id];
      if (known && distance <= SAME_VOICE_DISTANCE) {
        voices[id] = withHearing(known, fingerprint);
        return { id, distance, created: false };
      }
      if (known && turnMs > 0 && turnMs < SHORTEST_NEW_VOICE_MS) return { id, distance, created: false };
      voices.push({ centroid: fingerprint, count: 1 });
      return { id: voices.length - 1, distance, created: true };
    },
  };
}
