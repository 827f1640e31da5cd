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
  ['exactly 8 GB in all', machine(8), 'linux', {}, 'low_total', 4, false, true],
  ['a byte more', { ...machine(8), totalBytes: 8 * GB + 1 }, 'linux', {}, 'ok', 4, false, true],
  [
    'little free, without the lite tier',
    machine(16, 1),
    'linux',
    { TAVLO_LITE_PIPELINE: '0' },
    'low_free',
    2,
    true,
    false,
  ],
  ['little free on macOS', machine(16, 0), 'darwin', { TAVLO_LITE_PIPELINE: '0' }, 'ok', 4, false, true],
  ['little free on a small Mac', machine(10, 1), 'darwin', {}, 'low_free', 4, false, true],
  ['no graphics card wanted', machine(16, 1), 'darwin', { TAVLO_WHISPER_FORCE_NO_GPU: '1' }, 'low_free', 2, true, true],
  ['one processor', machine(16, 8, 1), 'linux', {}, 'ok', 1, false, true],
  ['a system that cannot tell its memory', machine(0), 'linux', {}, 'ok', 4, false, true],
])('%s', (_, given, platform, environment, pressure, threads, noGpu, diarizeEnabled) => {
  const budget = runtimeBudget(given, { platform, environment });
  expect(budget).toMatchObject({ pressure, threads, noGpu, diarizeEnabled, processors: 1 });
});

test('the environment can ask for more threads, but not for more than the machine has or can use', () => {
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

test('two stretches of live audio at once only where asked for, and not on the processor alone', () => {
  const two = { TAVLO_LIVE_INFER_PARALLEL: '5' };
  expect(liveInferParallel(false, {})).toBe(1);
  expect(liveInferParallel(false, two)).toBe(2);
  expect(liveInferParallel(true, two)).toBe(1);
  expect(liveInferParallel(true, { ...two, TAVLO_LIVE_INFER_PARALLEL_FORCE: 'true' })).toBe(2);
});
