/** Runs the search model in a process of its own. The model tells how similar texts are in meaning. */

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Tokenizer } from '@huggingface/tokenizers';
import type { InferenceSession, Tensor } from 'onnxruntime-node';
import { answerParent } from '../../summarise/runner/model-answers';
import { DIMENSIONS } from './embeddings';
import type { SearchQuestions } from './search-model';

const MOST_TOKENS = 2048;
/** How many numbers the model returns for each token. Only the first ones are used. */
const WIDTH = 768;
/** The width of the inputs for pictures, videos and sounds, which stay empty. */
const OTHER_WIDTH = 512;

let runtime: typeof import('onnxruntime-node');
let tokenizer: Tokenizer;
let session: InferenceSession;

async function load({ folder, threads }: SearchQuestions['load'][0]): Promise<null> {
  const readJson = async (name: string) => JSON.parse(await readFile(join(folder, name), 'utf8'));
  const library = await import('@huggingface/tokenizers');
  runtime = await import('onnxruntime-node');
  tokenizer = new library.Tokenizer(await readJson('tokenizer.json'), await readJson('tokenizer_config.json'));
  session = await runtime.InferenceSession.create(join(folder, 'model_quantized.onnx'), {
    intraOpNumThreads: threads,
    executionProviders: ['cpu'],
  });
  return null;
}

async function embed(text: string): Promise<number[]> {
  const encoded = tokenizer.encode(text);
  const mask = encoded.attention_mask.slice(0, MOST_TOKENS);
  const integers = (values: number[]): Tensor =>
    new runtime.Tensor('int64', BigInt64Array.from(values, BigInt), [1, values.length]);
  const nothing = () => new runtime.Tensor('float32', new Float32Array(), [0, OTHER_WIDTH]);
  const { last_hidden_state: state } = await session.run({
    input_ids: integers(encoded.ids.slice(0, MOST_TOKENS)),
    attention_mask: integers(mask),
    image_features: nothing(),
    video_features: nothing(),
    audio_features: nothing(),
  });
  return meaning(state?.data as Float32Array, mask);
}

/** Returns the mean of all tokens, scaled to a length of 1. */
function meaning(state: Float32Array, mask: number[]): number[] {
  const sum = new Array<number>(DIMENSIONS).fill(0);
  mask.forEach((counts, token) => {
    if (counts) for (let i = 0; i < DIMENSIONS; i++) sum[i] = (sum[i] ?? 0) + (state[token * WIDTH + i] ?? 0);
  });
  const length = Math.hypot(...sum) || 1;
  return sum.map((value) => value / length);
}

answerParent<SearchQuestions>('Tavlo-Search', { load, embed });
