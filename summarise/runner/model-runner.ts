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
  /** The answer is JSON of this shape. */
  schema?: object;
  /** False switches it off. */
  repeatPenalty?: false | RepeatPenalty;
  onTextChunk?: (text: string) => void;
  /** For getting a turn; without it the caller waits as long as it takes. */
  acquireTimeoutMs?: number;
  /** For the answer itself, from the moment of the turn. */
  timeoutMs?: number;
  /** Aborted when nobody wants the answer any more. */
  signal?: AbortSignal;
};

/** How long somebody waits: a limit of 0 is none, and the signal ends it for who no longer wants the result. */
export type Patience = { limitMs?: number; signal?: AbortSignal };

export type RunnerInfo = {
  gpuLayers: number;
  flashAttention: boolean | 'auto';
  chatTemplate: string;
  systemRole: boolean | null;
  /** What prompt and answer may have together. */
  contextTokens: number;
};

/** Asks the language model, and answers with its reply. */
export type ModelRunner = {
  (messages: readonly ChatMessage[], options?: RunOptions): Promise<string>;
  /** How many answers it writes at once. */
  sequences: number;
  info: RunnerInfo;
  countTokens: (text: string) => Promise<number>;
  /** Keeps the model in memory for as long as the work lasts. */
  during: <Result>(work: () => Promise<Result>) => Promise<Result>;
};

export const inTime = <Value>(
  work: Promise<Value>,
  { limitMs = 0, signal }: Patience,
  sentence: string,
): Promise<Value> => untilAborted(limitMs > 0 ? promiseWithTimeout(work, limitMs, sentence) : work, signal);
