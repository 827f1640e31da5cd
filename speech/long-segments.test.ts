import { expect, test } from 'vitest';
import { longSegmentSliceRanges } from './long-segments';

const said = (startMs: number, endMs: number) => ({ startMs, endMs, text: 'So.' });

test('a long cue is heard again in overlapping slices', () => {
  expect(longSegmentSliceRanges(said(1000, 26_000)).map(({ startMs, endMs }) => [startMs, endMs])).toEqual([
    [1000, 12_700],
    [10_600, 23_000],
    [20_900, 26_000],
  ]);
  expect(longSegmentSliceRanges(said(0, 11_000))).toEqual([]);
});
