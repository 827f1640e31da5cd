import { hasMoreWordsThan } from '../text-similarity';

/** How much of a transcript goes into one call of the model, and how the notes of the pieces come together. */
export type ChunkingProfile = {
  id: 'a' | 'c';
  chunkWords: number;
  overlapWords: number;
  /** The longest transcript that goes into one call, in normalised words. */
  singleCallWords: number;
  chunkMaxTokens: number;
  tldrMaxTokens: number;
  /** Merge by rules, with hints from the transcript, and not by the model. */
  programmaticMerge: boolean;
  skipFillerChunks: boolean;
};

export const PROFILES: Readonly<Record<ChunkingProfile['id'], ChunkingProfile>> = {
  a: {
    id: 'a',
    chunkWords: 260,
    overlapWords: 40,
    singleCallWords: 320,
    chunkMaxTokens: 900,
    tldrMaxTokens: 900,
    programmaticMerge: false,
    skipFillerChunks: false,
  },
  c: {
    id: 'c',
    chunkWords: 600,
    overlapWords: 40,
    singleCallWords: 720,
    chunkMaxTokens: 520,
    tldrMaxTokens: 480,
    programmaticMerge: true,
    skipFillerChunks: true,
  },
};

export const activeProfile = (environment: Record<string, string | undefined> = process.env) =>
  PROFILES[environment.TAVLO_LITE_CHUNK?.trim().toLowerCase() === 'a' ? 'a' : 'c'];

export const lightFitsOneCall = (transcript: string, profile = activeProfile()) =>
  !hasMoreWordsThan(profile.singleCallWords, transcript);
