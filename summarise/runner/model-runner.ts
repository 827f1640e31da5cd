import { promiseWithTimeout, untilAborted } from '../../core/time-limit';
import type { ChatMessage } from '../prompt-rules';

export const MODEL_LOAD_SLOW =
  'The offline model did not load in time. Close other apps to free memory, then try again.';
export const MODEL_BUSY = 'The offline model is busy with another task. Try again in a moment.';
export const MODEL_RUN_SLOW = 'The offline model did not answer in time. Try a shorter question, or try again.';

export type RepeatPenalty = { penalty: number; lastTokens: number; penalizeNewLine: boolean };

export type RunOptions = {
  maxTokens?: number;
  temperature?: number;
  /** The JSON schema that the answer must match. */
  schema?: object;
  /** `false` turns the penalty off. */
  repeatPenalty?: false | RepeatPenalty;
  onTextChunk?: (text: string) => void;
  /** How long to wait for a turn. Without it, there is no limit. */
  acquireTimeoutMs?: number;
  /** How long the answer may take, from the beginning of the turn. */
  timeoutMs?: number;
  /** Aborted when the answer isn't needed any more. */
  signal?: AbortSignal;
};

/** How long a caller waits. 0 means no limit. The signal is aborted when the result isn't needed any more. */
export type Patience = { limitMs?: number; signal?: AbortSignal };

export type RunnerInfo = {
  gpuLayers: number;
  flashAttention: boolean | 'auto';
  chatTemplate: string;
  systemRole: boolean | null;
  /** The size of prompt and answer together. */
  contextTokens: number;
};

/** Sends messages to the language model and resolves to its answer. */
export type ModelRunner = {
  (messages: readonly ChatMessage[], options?: RunOptions): Promise<string>;
  /** How many answers the model can write at the same time. */
  sequences: number;
  info: RunnerInfo;
  countTokens: (text: string) => Promise<number>;
  /** Keeps the model in memory until the work is done. */
  during: <Result>(work: () => Promise<Result>) => Promise<Result>;
};

export const withinTimeLimit = <Value>(
  work: Promise<Value>,
  { limitMs = 0, signal }: Patience,
  sentence: string,
): Promise<Value> => untilAborted(limitMs > 0 ? promiseWithTimeout(work, limitMs, sentence) : work, signal);
