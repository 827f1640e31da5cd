import { chunkWords } from '../chunk-words';
import { hasMoreWordsThan } from '../text-similarity';
import { isFillerOnlyChunk } from './rules-transcript';

/** How much of a transcript goes into one call of the model, and how the notes about the pieces are merged. */
export type ChunkingProfile = {
  id: 'a' | 'c';
  chunkWords: number;
  /** The longest transcript that goes into one call, in normalised words. */
  singleCallWords: number;
  chunkMaxTokens: number;
  tldrMaxTokens: number;
  /** Rules leave out small talk, give hints to the model and merge its answers. */
  usesRules: boolean;
};

export const PROFILES: Readonly<Record<ChunkingProfile['id'], ChunkingProfile>> = {
  a: {
    id: 'a',
    chunkWords: 260,
    singleCallWords: 320,
    chunkMaxTokens: 900,
    tldrMaxTokens: 900,
    usesRules: false,
  },
  c: {
    id: 'c',
    chunkWords: 600,
    singleCallWords: 720,
    chunkMaxTokens: 520,
    tldrMaxTokens: 480,
    usesRules: true,
  },
};

export const activeProfile = (environment: Record<string, string | undefined> = process.env) =>
  PROFILES[environment.TAVLO_LITE_CHUNK?.trim().toLowerCase() === 'a' ? 'a' : 'c'];

export const lightFitsOneCall = (transcript: string, profile: ChunkingProfile) =>
  !hasMoreWordsThan(profile.singleCallWords, transcript);

const OVERLAP_WORDS = 40;

/** Splits a transcript into one piece per call. Small talk is left out, unless there is nothing else. */
export function splitIntoChunks(transcript: string, profile: ChunkingProfile): string[] {
  if (lightFitsOneCall(transcript, profile)) return [transcript];
  const pieces = chunkWords(transcript, { size: profile.chunkWords, overlap: OVERLAP_WORDS });
  const substantial = profile.usesRules ? pieces.filter((piece) => !isFillerOnlyChunk(piece)) : [];
  return substantial.length ? substantial : pieces;
}
