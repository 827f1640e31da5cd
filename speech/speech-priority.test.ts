import { expect, test } from 'vitest';
import { createPriority } from './speech-priority';

test('work in the background gives way to captures, begins anew after the last of them, and keeps its order', async () => {
  const { beginLive, runBackground, waitForIdle } = createPriority();
  const log: string[] = [];
  const untilAborted = (signal: AbortSignal) =>
    new Promise((_, reject) => signal.addEventListener('abort', () => reject(new Error('The tool was killed.'))));

  let attempts = 0;
  const first = runBackground(async (signal) => {
    attempts += 1;
    log.push(`attempt ${attempts}`);
    if (attempts === 1) await untilAborted(signal);
    return 'text';
  });
  const broken = runBackground(() => Promise.reject(new Error('No disk.')));
  const last = runBackground(async () => log.push('last'));
  await new Promise(setImmediate);

  const [endFirst, endSecond] = [beginLive(), beginLive()];
  void waitForIdle().then(() => log.push('idle'));
  endFirst();
  endFirst();
  await new Promise(setImmediate);
  expect(log).toEqual(['attempt 1']);
  endSecond();
  expect(await first).toBe('text');
  await expect(broken).rejects.toThrow('No disk.');
  await last;
  expect(log).toEqual(['attempt 1', 'idle', 'attempt 2', 'last']);
});
