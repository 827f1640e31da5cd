/** Decides how the language model runs on this machine. */

import { availableParallelism, totalmem } from 'node:os';
import * as litePipeline from '../../core/lite-pipeline';
import type { LocalModel } from '../models/local-model';
import type { LoadOptions } from './model-messages';

type Environment = Record<string, string | undefined>;

export type RunnerMachine = {
  platform?: string;
  architecture?: string;
  totalBytes?: number;
  threads?: number;
  environment?: Environment;
};

const GIB = 1024 ** 3;
const LITE_CONTEXT_TOKENS = 2048;
const isOn = (value?: string) => value === '1' || value === 'true';
const isOff = (value?: string) => value === '0' || value === 'false';

/** Whether the machine was sold with 8 GB or less, which isn't enough for two large programs at the same time. */
export const isSmallMachine = (totalBytes = totalmem()) => totalBytes <= 8.5 * GIB;

/** Returns how many answers are written at the same time. */
export function concurrencyFor(totalBytes = totalmem(), environment: Environment = process.env): number {
  const wanted = Number(environment.TAVLO_LOCAL_CONCURRENCY);
  if (wanted >= 1) return Math.min(8, Math.floor(wanted));
  if (isSmallMachine(totalBytes)) return 1;
  return totalBytes <= 16.5 * GIB ? 2 : 3;
}

function gpuOptions({ platform, architecture, environment = {} }: RunnerMachine, lite: boolean) {
  // On Macs, graphics cards are used through a layer that is made for Apple's own processors.
  if (platform === 'darwin' && architecture === 'x64') return { gpu: false, flashAttention: false } as const;
  const asked = ['auto', 'vulkan', '1', 'true'].includes(environment.TAVLO_LITE_GPU?.trim().toLowerCase() ?? '');
  return { gpu: platform === 'win32' && lite && !asked ? false : 'auto', flashAttention: true } as const;
}

/** Returns how many layers of the model run on the graphics card. Undefined leaves that to the library. */
function gpuLayersIn({ TAVLO_LITE_GPU_LAYERS }: Environment): number | undefined {
  const layers = TAVLO_LITE_GPU_LAYERS?.trim().toLowerCase() ?? '';
  if (isOff(layers)) return 0;
  return /^\d+$/.test(layers) ? Number(layers) : undefined;
}

const liteModelOptions = (environment: Environment): LoadOptions['model'] => ({
  useMmap: !isOff(environment.TAVLO_LITE_MMAP),
  useMlock: isOn(environment.TAVLO_LITE_MLOCK),
  gpuLayers: gpuLayersIn(environment),
});

export function loadOptions(model: LocalModel, modelPath: string, machine: RunnerMachine = {}): LoadOptions {
  const { totalBytes = totalmem(), environment = process.env } = machine;
  const { platform = process.platform, architecture = process.arch } = machine;
  const lite = litePipeline.enabled(environment);
  const modelOptions = lite ? liteModelOptions(environment) : {};
  const { gpu, flashAttention } = gpuOptions({ platform, architecture, environment }, lite);
  return {
    modelPath,
    threads: machine.threads ?? Math.max(1, availableParallelism() - 1),
    // If no layer runs on the graphics card, there is no need to look for one, which takes seconds.
    gpu: modelOptions.gpuLayers === 0 ? false : gpu,
    flashAttention,
    model: modelOptions,
    batchSize: lite ? Math.max(16, Number(environment.TAVLO_LITE_BATCH) || 128) : undefined,
    sequences: lite ? 1 : concurrencyFor(totalBytes, environment),
    contextTokens: lite ? LITE_CONTEXT_TOKENS : model.contextTokens,
    ownChatTemplate: lite && model.family === 'gemma3n',
  };
}
