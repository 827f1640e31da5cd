/*
 * Checks when a model is loaded ahead of a summary, first with the pure calculation in `shortage`,
 * then with a whole prewarmer whose machine, settings and loader are fakes. The variables
 * `freeBytes` and `isWanted` are read again on each try, so the test changes them between waits to
 * steer one prewarmer through three stops.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createPrewarmer, shortage } from './model-prewarm';

const GIB = 1024 ** 3;
const MODEL = { id: 'fast', bytes: 1.7 * GIB };
const IDLE = { freeBytes: 8 * GIB, cores: 4, load: 0 };

afterEach(() => void vi.useRealTimers());

// The model needs 1.7 GiB plus 0.75 GiB to spare, so 2 GiB is too little. On 4 cores, a load of
// 3.5 gives 0.875, above the limit of 0.85, while 3.4 gives exactly 0.85 and passes.
test.each([
  [{ freeBytes: 2 * GIB }, 'memory'],
  [{ load: 3.5 }, 'cpu'],
  [{ load: 3.4 }, null],
])('a machine with %j lacks %s', (given, lacking) => {
  expect(shortage(MODEL, { ...IDLE, ...given })).toBe(lacking);
});

test('loads the model as soon as there is room, but only while it is still needed', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  vi.spyOn(console, 'info').mockReturnValue();
  const loads: string[] = [];
  let freeBytes = GIB;
  let isWanted = true;
  const prewarmer = createPrewarmer({
    settings: () => ({ localModelPrewarm: true }),
    pick: () => (isWanted ? MODEL : null),
    isLoaded: () => false,
    load: async ({ id }) => loads.push(id),
    machine: () => ({ ...IDLE, freeBytes }),
    environment: {},
  });
  // `setImmediate` stays real, so the prewarmer can reach its timer before the fake clock
  // advances.
  const waitFor = async (ms: number) => {
    await new Promise(setImmediate);
    await vi.advanceTimersByTimeAsync(ms);
  };

  // The second call returns at once because the first is still busy, so only one load follows.
  const stopped = [prewarmer.onStop(), prewarmer.onStop()];
  await waitFor(15_000);
  freeBytes = 8 * GIB;
  await waitFor(15_000);
  await Promise.all(stopped);
  expect(loads).toEqual(['fast']);

  freeBytes = GIB;
  const unwanted = prewarmer.onStop();
  await waitFor(15_000);
  isWanted = false;
  freeBytes = 8 * GIB;
  await waitFor(15_000);
  await unwanted;
  expect(loads).toHaveLength(1);

  isWanted = true;
  freeBytes = GIB;
  const skipped = prewarmer.onStop();
  await waitFor(120_000);
  await skipped;
  expect(console.info).toHaveBeenCalledWith('[local model] pre-warm skipped: memory');
});
