import { expect, test } from 'vitest';
import { liveInferParallel, type Machine, runtimeBudget, threadBudget } from './runtime-budget';

const GB = 1024 ** 3;
const machine = (totalGb: number, freeGb?: number, cpuCount = 8): Machine => ({
  totalBytes: totalGb * GB,
  cpuCount,
  ...(freeGb === undefined ? {} : { freeBytes: freeGb * GB }),
});

test.each([
  ['a healthy machine', machine(32, 16), 'linux', {}, 'ok', 4, false, true],
  ['exactly 8 GB of memory', machine(8), 'linux', {}, 'low_total', 4, false, true],
  ['a byte more than 8 GB of memory', { ...machine(8), totalBytes: 8 * GB + 1 }, 'linux', {}, 'ok', 4, false, true],
  [
    'little free memory, without the lite tier',
    machine(16, 1),
    'linux',
    { TAVLO_LITE_PIPELINE: '0' },
    'low_free',
    2,
    true,
    false,
  ],
  ['little free memory on macOS', machine(16, 0), 'darwin', { TAVLO_LITE_PIPELINE: '0' }, 'ok', 4, false, true],
  ['little free memory on a small Mac', machine(10, 1), 'darwin', {}, 'low_free', 4, false, true],
  [
    'a graphics card that is switched off',
    machine(16, 1),
    'darwin',
    { TAVLO_WHISPER_FORCE_NO_GPU: '1' },
    'low_free',
    2,
    true,
    true,
  ],
  ['one processor', machine(16, 8, 1), 'linux', {}, 'ok', 1, false, true],
  ["a system that doesn't report its memory", machine(0), 'linux', {}, 'ok', 4, false, true],
])('chooses the budget for %s', (_, given, platform, environment, pressure, threads, noGpu, diarizeEnabled) => {
  const budget = runtimeBudget(given, { platform, environment });
  expect(budget).toMatchObject({ pressure, threads, noGpu, diarizeEnabled, processors: 1 });
});

test('follows the environment in the number of threads, but only within the limits of the machine', () => {
  const lowMemory = { TAVLO_LITE_PIPELINE: '0' };
  const budget = (given: Machine, environment: Record<string, string>) =>
    threadBudget(given, { platform: 'linux', environment });
  expect(budget(machine(32), { TAVLO_WHISPER_THREADS: '64' })).toMatchObject({ threads: 8 });
  expect(budget(machine(32), { TAVLO_WHISPER_THREADS: '2.9' })).toMatchObject({ threads: 2 });
  expect(budget(machine(32), { TAVLO_WHISPER_THREADS: 'many' })).not.toHaveProperty('budgetOverrides');
  expect(budget(machine(8), { ...lowMemory, TAVLO_WHISPER_THREADS: '6' })).toMatchObject({
    threads: 2,
    budgetOverrides: ['threads=6', 'noGpu_cap=2t/1p'],
  });
});

test('transcribes two parts of live audio at once only on request, and only with a graphics card', () => {
  const two = { TAVLO_LIVE_INFER_PARALLEL: '5' };
  expect(liveInferParallel(false, {})).toBe(1);
  expect(liveInferParallel(false, two)).toBe(2);
  expect(liveInferParallel(true, two)).toBe(1);
  expect(liveInferParallel(true, { ...two, TAVLO_LIVE_INFER_PARALLEL_FORCE: 'true' })).toBe(2);
});
