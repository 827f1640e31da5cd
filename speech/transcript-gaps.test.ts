import { expect, test } from 'vitest';
import {
  interiorGapRanges,
  isSparseBatchTranscript,
  longSegmentSliceRanges,
  needsSpeechBackfill,
} from './transcript-gaps';

const said = (startMs: number, endMs: number) => ({ startMs, endMs, text: 'So.' });

test.each([
  [5500, 9000, [[1750, 5750]]],
  [5499, 9000, []],
  [
    5600,
    9500,
    [
      [1750, 5850],
      [5750, 9500],
    ],
  ],
])('the text goes on at %i ms and the recording ends at %i ms', (startMs, durationMs, gaps) => {
  const ranges = interiorGapRanges([said(startMs, Math.max(6000, startMs)), said(0, 2000)], durationMs);
  expect(ranges.map(({ startMs, endMs }) => [startMs, endMs])).toEqual(gaps);
});

test('a long cue is heard again in overlapping slices', () => {
  expect(longSegmentSliceRanges(said(1000, 26_000)).map(({ startMs, endMs }) => [startMs, endMs])).toEqual([
    [1000, 12_700],
    [10_600, 23_000],
    [20_900, 26_000],
  ]);
  expect(longSegmentSliceRanges(said(0, 11_000))).toEqual([]);
});

test.each([
  [59_999, 1, false],
  [60_000, 3, true],
  [60_000, 4, false],
  [600_000, 26, true],
  [600_000, 0, false],
])('%i ms with %i segments are sparse: %s', (durationMs, count, sparse) => {
  expect(isSparseBatchTranscript(Array(count).fill(said(0, 1)), durationMs)).toBe(sparse);
});

test('a short recording is taken as it is', () => {
  expect([5999, 6000].map((durationMs) => needsSpeechBackfill([], durationMs))).toEqual([false, true]);
});
