import { afterEach, expect, test, vi } from 'vitest';
import { steadyPercent } from './steady-percent';

afterEach(() => void vi.useRealTimers());

test('continues the percentage at the same pace between two reports, and waits if the next one is late', () => {
  vi.useFakeTimers();
  const seen: number[] = [];
  const { reached, end } = steadyPercent((percent) => seen.push(Math.round(percent)));
  vi.advanceTimersByTime(4_000);
  expect(seen).toEqual([]);
  reached(40);
  vi.advanceTimersByTime(6_000);
  expect(seen).toEqual([40, 50, 60, 70, 80, 80, 80]);
  reached(80);
  vi.advanceTimersByTime(20_000);
  expect(seen.at(-1)).toBe(99);
  end();
  expect(vi.getTimerCount()).toBe(0);
});
