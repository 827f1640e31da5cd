/** What the steps of a summary share: the model, the transcript, and how long the calls took. */

import { isProfilingLive } from '../../core/live-profiling';
import type { ChatMessage } from '../prompt-rules';
import type { SummaryMeta } from '../summary-meta';
import type { ChunkingProfile } from './lite-chunking';
import type { RunnerReply } from './read-reply';

export type RunOptions = { maxTokens: number; temperature: number; schema?: object };

export type LightRunner = {
  (messages: ChatMessage[], options: RunOptions): Promise<RunnerReply>;
  countTokens?: (text: string) => number | Promise<number>;
  info?: { contextTokens?: number };
};

/** Options from the environment, which only developers set. They are read once, when a run starts. */
export type Switches = {
  /** The model writes a JSON record instead of lines. */
  isJson: boolean;
  /** These records are merged by rules, even if the pieces are small. */
  isScratchpad: boolean;
  /** Almost no note may be worded like the transcript. */
  isStrict: boolean;
  /** Each prompt contains an example. */
  hasExample: boolean;
};

export function switchesIn(environment: Record<string, string | undefined> = process.env): Switches {
  const { TAVLO_LITE_EXTRACT, TAVLO_LITE_SCRATCHPAD, TAVLO_LITE_COPY_GUARD, TAVLO_LITE_FEWSHOT } = environment;
  return {
    isJson: TAVLO_LITE_EXTRACT?.trim().toLowerCase() === 'json',
    isScratchpad: TAVLO_LITE_SCRATCHPAD === '1',
    isStrict: TAVLO_LITE_COPY_GUARD?.trim().toLowerCase() === 'strict',
    hasExample: !['0', 'false', 'off'].includes(TAVLO_LITE_FEWSHOT?.trim().toLowerCase() ?? 'off'),
  };
}

export type LightRun = {
  /** The transcript after it was cleaned for the model. */
  transcript: string;
  /** Also contains the cleaned transcript, because many functions derive something from it. */
  meta: SummaryMeta;
  runner: LightRunner;
  switches: Switches;
  /** Called with the progress, from 0 to 1. */
  onProgress?: (share: number) => void;
  profile: ChunkingProfile;
  /** How long each step with the model took, in milliseconds. */
  genChunksMs: number[];
};

/** What is needed to decide whether a note is kept. */
export type NoteCheckContext = Pick<LightRun, 'meta' | 'switches'>;

/**
 * Returns what may be logged about a reply. Replies contain private conversations, and crash reports include the log.
 */
export const replyForLog = (reply: string) =>
  isProfilingLive() ? { length: reply.length, preview: reply.slice(0, 600) } : { length: reply.length };

export const errorDetails = (error: unknown) => {
  const { message = String(error), code } = (error ?? {}) as { message?: string; code?: string };
  return { message, code };
};
