import { join } from 'node:path';
import { moduleFolder } from '../../core/folders';
import type { ChatMessage } from '../prompt-rules';
import type { LoadOptions, Questions } from './model-messages';
import { startModelProcess } from './model-process';
import { MODEL_LOAD_SLOW, type Patience, type RunnerInfo, type RunOptions, withinTimeLimit } from './model-runner';
import { createSlotPool } from './slot-pool';

/** For callers that set no limit. Writing notes has a shorter limit of its own. */
const LONGEST_ANSWER_MS = 15 * 60_000;
const REPEAT_PENALTY = { penalty: 1.15, lastTokens: 64, penalizeNewLine: false };

/** The module of the process in the finished build. */
const PROCESS_MODULE = join(moduleFolder, 'summarise', 'runner', 'model-worker.js');

/** A language model that is loaded in a process of its own. */
export type LanguageModel = {
  sequences: number;
  info: RunnerInfo;
  countTokens: (text: string, patience?: Patience) => Promise<number>;
  run: (messages: readonly ChatMessage[], options?: RunOptions) => Promise<string>;
  /** Resolves when the memory of the model is free. */
  free: () => Promise<void>;
  ended: Promise<void>;
};

/** Returns null if this machine can't run language models. */
export async function loadLanguageModel(
  options: LoadOptions,
  signal?: AbortSignal,
  module = PROCESS_MODULE,
): Promise<LanguageModel | null> {
  signal?.throwIfAborted();
  const model = startModelProcess<Questions>(module);
  const free = () => {
    model.end();
    return model.ended;
  };
  signal?.addEventListener('abort', free);
  const info = await model.ask('load', options).catch(async (error) => {
    await free();
    throw error;
  });
  signal?.removeEventListener('abort', free);
  if (!info) {
    await free();
    return null;
  }

  const slots = createSlotPool(options.sequences);
  let ready: Promise<unknown> | null = null;

  async function run(messages: readonly ChatMessage[], options: RunOptions = {}): Promise<string> {
    const { timeoutMs = LONGEST_ANSWER_MS, onTextChunk, schema, signal } = options;
    const forTurn = { limitMs: options.acquireTimeoutMs, signal };
    ready ??= model.ask('prepare', null);
    await withinTimeLimit(ready, forTurn, MODEL_LOAD_SLOW);
    const sequence = await slots.acquire(forTurn);
    const { maxTokens = 600, temperature = 0.2, repeatPenalty = REPEAT_PENALTY } = options;
    const prompt = { sequence, messages, maxTokens, temperature, repeatPenalty, schema, streams: Boolean(onTextChunk) };
    try {
      return await model.ask('run', prompt, { limitMs: timeoutMs, signal, onText: onTextChunk });
    } finally {
      slots.release(sequence);
    }
  }

  return {
    sequences: options.sequences,
    info,
    countTokens: (text, patience) => model.ask('countTokens', text, patience),
    run,
    free,
    ended: model.ended,
  };
}
