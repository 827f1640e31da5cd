import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Display, Rectangle } from '../../platform';
import { isLowSpec, liveDiarizeIntervalMs, pointerPollMs } from './machine-limits';
import { createPointerWatch } from './pointer-watch';
import type { PointerSample } from './recorder-messages';

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

test.each([
  [4, 16 * 1024 ** 3, true],
  [8, 4.5 * 1024 ** 3, true],
  [8, 0, false],
  [0, 8 * 1024 ** 3, false],
])('treats a computer with %i cores and %i bytes of memory as weak: %s', (cores, memory, isWeak) => {
  expect(isLowSpec(cores, memory)).toBe(isWeak);
  expect([pointerPollMs(isWeak), liveDiarizeIntervalMs(isWeak)]).toEqual(isWeak ? [33, 15_000] : [16, 5_000]);
});

const screen = { id: '7', bounds: { x: 1000, y: 0, width: 1000, height: 500 } } as Display;

function watch(sourceId: string, windowBounds: Rectangle | null = null) {
  const samples: PointerSample[] = [];
  const pointer = { x: 1250, y: 250, down: false };
  const pointerWatch = createPointerWatch({
    displays: { all: () => [screen], nearestTo: () => screen, pointer: () => pointer, pointerDown: () => pointer.down },
    capture: { windowBounds: () => windowBounds },
    selected: () => ({ sourceId, displayId: '7' }),
    send: (sample) => samples.push(sample),
    pollMs: 16,
  });
  return { samples, pointer, ...pointerWatch };
}

test('reports a click once, and a resting pointer ten times a second', () => {
  const { samples, pointer, startPointerWatch, stopPointerWatch } = watch('screen:7');
  startPointerWatch();
  vi.advanceTimersByTime(16);
  pointer.down = true;
  vi.advanceTimersByTime(1_000);
  expect(samples[0]).toEqual({ u: 0.25, v: 0.5, x: 1250, y: 250, click: false, t: 1_000_016 });
  expect(samples.filter(({ click }) => click)).toHaveLength(1);
  expect(samples.length).toBeLessThan(12);
  stopPointerWatch();
  const before = samples.length;
  vi.advanceTimersByTime(1_000);
  expect(samples).toHaveLength(before);
});

test.each([
  ['in the recorded window', { x: 1200, y: 200, width: 100, height: 100 }, [0.5, 0.5]],
  ['on the display if the window has no size', { x: 1200, y: 200, width: 1, height: 100 }, [0.25, 0.5]],
  ['on the display if the window is gone', null, [0.25, 0.5]],
])('locates the pointer %s', (_name, bounds, expected) => {
  const { u, v } = watch('window:1', bounds).capturePoint({ x: 1250, y: 250 });
  expect([u, v]).toEqual(expected);
});
