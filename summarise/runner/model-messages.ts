/** The messages between the program and the processes of its models. */

import type { ChatMessage } from '../prompt-rules';
import type { RepeatPenalty, RunnerInfo } from './model-runner';

export type LoadOptions = {
  modelPath: string;
  threads: number;
  gpu: 'auto' | false;
  flashAttention: boolean;
  model: { useMmap?: boolean; useMlock?: boolean; gpuLayers?: number };
  batchSize?: number;
  sequences: number;
  /** The size for each sequence. */
  contextTokens: number;
  /** Uses the chat template from the model's file. */
  ownChatTemplate: boolean;
};

export type Prompt = {
  sequence: number;
  messages: readonly ChatMessage[];
  maxTokens: number;
  temperature: number;
  repeatPenalty: false | RepeatPenalty;
  schema?: object;
  /** Whether the answer is also sent in parts while it is being written. */
  streams: boolean;
};

/** The requests to a language model. */
export type Questions = {
  /** Null if this machine can't run language models. */
  load: [LoadOptions, RunnerInfo | null];
  /** Allocates the memory for prompts and answers. */
  prepare: [null, null];
  countTokens: [string, number];
  run: [Prompt, string];
};

/** The parameter and the result of each request, by its name. */
export type QuestionTable = Record<string, [given: unknown, answer: unknown]>;

export type Question<Questions extends QuestionTable, Name extends keyof Questions = keyof Questions> = {
  id: number;
  ask: Name;
  given: Questions[Name][0];
};

export type ToModel<Questions extends QuestionTable> = Question<Questions> | { abort: number };

export type FromModel = { id: number } & ({ answer: unknown } | { error: string } | { text: string });
