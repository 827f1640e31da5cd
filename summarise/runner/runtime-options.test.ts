import { expect, test } from 'vitest';
import type { LocalModel } from '../models/local-model';
import { concurrencyFor, loadOptions, type RunnerMachine } from './runtime-options';

const GIB = 1024 ** 3;
const optionsOn = (machine: RunnerMachine, family = 'gemma3n') =>
  loadOptions({ contextTokens: 8192, family } as LocalModel, '/model.gguf', {
    platform: 'linux',
    architecture: 'x64',
    totalBytes: 16 * GIB,
    environment: {},
    ...machine,
  });

test.each<[string, RunnerMachine, object]>([
  ['by default', {}, { gpu: 'auto', flashAttention: true, batchSize: 128, sequences: 1, contextTokens: 2048 }],
  ['on an Intel Mac', { platform: 'darwin' }, { gpu: false, flashAttention: false }],
  ['on Windows', { platform: 'win32' }, { gpu: false, flashAttention: true }],
  ['on Windows with Vulkan', { platform: 'win32', environment: { TAVLO_LITE_GPU: ' Vulkan ' } }, { gpu: 'auto' }],
  [
    'without the lite tier',
    { environment: { TAVLO_LITE_PIPELINE: '0' } },
    { gpu: 'auto', model: {}, batchSize: undefined, sequences: 2, contextTokens: 8192, ownChatTemplate: false },
  ],
  ['with a small batch', { environment: { TAVLO_LITE_BATCH: '8' } }, { batchSize: 16, ownChatTemplate: true }],
  [
    'without a graphics card',
    { environment: { TAVLO_LITE_GPU_LAYERS: 'FALSE' } },
    { gpu: false, model: { gpuLayers: 0 } },
  ],
  [
    'with 12 layers on the graphics card',
    { environment: { TAVLO_LITE_GPU_LAYERS: '12' } },
    { model: { gpuLayers: 12 } },
  ],
  ['with an invalid setting', { environment: { TAVLO_LITE_GPU_LAYERS: '-1' } }, { model: { gpuLayers: undefined } }],
])('chooses the options for the model %s', (_, machine, options) => {
  expect(optionsOn(machine)).toMatchObject(options);
});

test.each([
  [8, undefined, 1],
  [16, undefined, 2],
  [32, undefined, 3],
  [8, '12', 8],
  [8, '2.7', 2],
  [32, '0', 3],
  [32, 'many', 3],
])('on a machine with %i GB and the setting %s, writes this many answers at once: %i', (gigabytes, asked, count) => {
  expect(concurrencyFor(gigabytes * GIB, { TAVLO_LOCAL_CONCURRENCY: asked })).toBe(count);
});
