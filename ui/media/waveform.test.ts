import { expect, test } from 'vitest';
import { binsToBars, levelBarLayout } from './level-bars';
import { waveformBars } from './waveform';

test('a waveform fills from the left as it plays, and shows a ripple until it is loaded', () => {
  const played = (width: number, peaks: number[] | null, fraction: number) =>
    waveformBars({ width, height: 44 }, peaks, false, fraction).map((bar) => bar.played);
  expect(played(100, null, 0)).toHaveLength(20);
  expect(played(40, null, 0)).toHaveLength(12);
  expect(played(100, [0, 1, 0.5, 1], 0.5)).toEqual([true, true, false, false]);
  expect(played(100, [0, 1], 7)).toEqual([true, true]);
});

test('centres level bars in slots of equal width', () => {
  const [first, second] = levelBarLayout(160, 16);
  expect(first?.x).toBeCloseTo(2.7);
  expect(first?.width).toBeCloseTo(4.6);
  expect(second?.x).toBeCloseTo(12.7);
  expect(levelBarLayout(0)).toEqual([]);
});

test.each([
  [25, 0],
  [26, 0.385],
  [255, 1],
])('shows a maximum of %i as a level of %f', (loudest, level) => {
  const bins = new Uint8Array(256);
  bins[55] = loudest;
  // This is above the range of speech.
  bins[56] = 255;
  expect(binsToBars(bins)[7]).toBeCloseTo(level, 3);
  expect(binsToBars(bins)[0]).toBe(0);
});
