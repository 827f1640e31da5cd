import { afterEach, expect, test, vi } from 'vitest';
import { createPriority } from './speech-priority';

afterEach(() => void vi.useRealTimers());

test('interrupts background work for captures, restarts it after the last one, and runs the shortest first', async () => {
  const { captureBegins, runBackground, whenNoCapture } = createPriority();
  const log: string[] = [];
  const untilAborted = (signal: AbortSignal) =>
    new Promise((_, reject) => signal.addEventListener('abort', () => reject(new Error('The tool was killed.'))));

  let attempts = 0;
  const hour = runBackground(3_600_000, async (signal) => {
    attempts += 1;
    log.push(`attempt ${attempts}`);
    if (attempts === 1) await untilAborted(signal);
    return 'text';
  });
  await new Promise(setImmediate);

  const [endFirst, endSecond] = [captureBegins(), captureBegins()];
  void whenNoCapture().then(() => log.push('idle'));
  const broken = runBackground(90_000, () => Promise.reject(new Error('No disk.')));
  const minute = runBackground(60_000, async () => log.push('minute'));
  endFirst();
  endFirst();
  await new Promise(setImmediate);
  expect(log).toEqual(['attempt 1']);
  endSecond();
  await expect(broken).rejects.toThrow('No disk.');
  await minute;
  expect(await hour).toBe('text');
  expect(log).toEqual(['attempt 1', 'idle', 'minute', 'attempt 2']);
});

test('runs interrupted work beside a capture that lasts, and the next one, if the machine has room for both', async () => {
  vi.useFakeTimers();
  let hasRoom = true;
  const { captureBegins, runBackground } = createPriority(undefined, () => hasRoom);
  const attempts: string[] = [];
  let finish = () => {};
  const work = runBackground(1000, (signal, isBesideCapture) => {
    attempts.push(isBesideCapture ? 'beside a capture' : 'alone');
    return new Promise<void>((resolve, reject) => {
      finish = resolve;
      signal.addEventListener('abort', () => reject(new Error('The tool was killed.')));
    });
  });
  const capture = async (seconds: number) => {
    const end = captureBegins();
    await vi.advanceTimersByTimeAsync(seconds * 1000);
    end();
    await vi.advanceTimersByTimeAsync(0);
  };
  await capture(5);
  expect(attempts).toEqual(['alone', 'alone']);
  await capture(60);
  await capture(60);
  expect(attempts).toEqual(['alone', 'alone', 'beside a capture']);
  hasRoom = false;
  await capture(60);
  expect(attempts).toEqual(['alone', 'alone', 'beside a capture', 'alone']);
  // Another program ends during the capture.
  setTimeout(() => {
    hasRoom = true;
  }, 30_000);
  await capture(60);
  expect(attempts.slice(4)).toEqual(['beside a capture']);
  finish();
  await work;
});

test.each([0, 1, 2, 3])('starts no background work if a capture begins %i steps after the last one', async (steps) => {
  const { captureBegins, runBackground, isCapturing } = createPriority();
  const endFirst = captureBegins();
  const wasBeside = runBackground(1000, async (signal) => {
    await new Promise(setImmediate);
    signal.throwIfAborted();
    return isCapturing();
  });
  await new Promise(setImmediate);
  endFirst();
  for (let step = 0; step < steps; step += 1) await null;
  const endNext = captureBegins();
  setTimeout(endNext, 20);
  expect(await wasBeside).toBe(false);
});
