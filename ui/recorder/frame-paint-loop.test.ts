import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFramePaintLoop } from './frame-paint-loop';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Simulates a display that delivers frames at the given times. */
const picturesAt = (times: number[]) => (shown: () => void) => {
  const timers = times.map((time) => setTimeout(shown, time - Date.now()));
  return () => timers.forEach(clearTimeout);
};

test.each([
  ['paints every second one of 60 frames a second', Array.from({ length: 60 }, (_, i) => i * 16.67), 30],
  // A display delivers frames when the screen is drawn, so some come late and the next ones are in time again.
  [
    'paints all of 30 frames a second, even if they arrive unevenly',
    Array.from({ length: 30 }, (_, i) => i * 33.34 + (i % 3 === 1 ? 16 : 0)),
    30,
  ],
])('%s', async (_name, times, paints) => {
  vi.setSystemTime(0);
  const onPicture = picturesAt(times);
  const loop = createFramePaintLoop({ onPicture, fps: 30, width: 1, height: 1, paint: () => {}, now: Date.now });
  await vi.advanceTimersByTimeAsync(1_010);
  loop.stop();
  expect(loop.stats().paints).toBeGreaterThanOrEqual(paints - 1);
  expect(loop.stats().paints).toBeLessThanOrEqual(paints + 1);
});

test('paints a frame that arrives during a slow paint right after it', async () => {
  vi.setSystemTime(0);
  const slowOnce = [60];
  const painted: number[] = [];
  const paint = async () => {
    painted.push(Date.now());
    await new Promise((resolve) => setTimeout(resolve, slowOnce.shift() ?? 5));
  };
  const onPicture = picturesAt([0, 33, 67, 100]);
  const loop = createFramePaintLoop({ onPicture, fps: 30, width: 1, height: 1, paint, now: Date.now });
  await vi.advanceTimersByTimeAsync(120);
  loop.stop();
  expect(painted).toEqual([0, 60, 67, 100]);
});

test('keeps painting a still picture, and never starts a paint while another one runs', async () => {
  let running = 0;
  let most = 0;
  const paint = async () => {
    running += 1;
    most = Math.max(most, running);
    await new Promise((resolve) => setTimeout(resolve, 100));
    running -= 1;
  };
  const onPicture = picturesAt([0, 40]);
  const loop = createFramePaintLoop({ onPicture, fps: 30, width: 1, height: 1, paint, now: Date.now });
  await vi.advanceTimersByTimeAsync(3_000);
  loop.stop();
  expect(most).toBe(1);
  expect(loop.stats().paints).toBeGreaterThan(6);
});
