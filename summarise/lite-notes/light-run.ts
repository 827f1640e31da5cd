/** What the steps of one summary share: the model, the transcript and what the calls have taken. */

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

export type LightRun = {
  /** Cleaned for the model. */
  transcript: string;
  meta: SummaryMeta;
  /** With the transcript, for what is found out from it. */
  fullMeta: SummaryMeta;
  runner: LightRunner;
  /** Hears how far the work is, from 0 to 1. */
  onProgress?: (share: number) => void;
  profile: ChunkingProfile;
  /** How long each step with the model has taken, in milliseconds. */
  genChunksMs: number[];
};

/** Replies hold what was said in private, and crash reports collect the console's lines. */
export const previewOf = (reply: string) =>
  isProfilingLive() ? { length: reply.length, preview: reply.slice(0, 600) } : { length: reply.length };

export const failureOf = (error: unknown) => {
  const { message = String(error), code } = (error ?? {}) as { message?: string; code?: string };
  return { message, code };
};
