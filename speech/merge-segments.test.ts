import { expect, test } from 'vitest';
import { dedupeOverlappingSegments, mergeWindows } from './merge-segments';
import type { TranscriptSegment } from './transcript-segment';

const said = (startMs: number, endMs: number, text: string, more: Partial<TranscriptSegment> = {}) => ({
  startMs,
  endMs,
  text,
  ...more,
});

test.each([
  [
    'a longer result replaces the first',
    [said(0, 3000, 'We will ship it', { speaker: 2 })],
    [said(2000, 5000, 'We will ship it on Friday')],
    [said(0, 5000, 'We will ship it on Friday', { speaker: 2 })],
  ],
  [
    'a result with the same words extends the first',
    [said(0, 2000, 'Okay, thanks!')],
    [said(1500, 3000, 'okay thanks so'), said(2900, 3200, '[Music]')],
    [said(0, 3000, 'okay thanks so')],
  ],
  [
    'words that are said again later are kept',
    [said(0, 2000, 'Okay, thanks!')],
    [said(2100, 3000, 'okay thanks')],
    [said(0, 2000, 'Okay, thanks!'), said(2100, 3000, 'okay thanks')],
  ],
  [
    'similar sentences in one result are kept, but a loop is merged',
    [said(0, 1000, 'Send the report to Anna.'), said(1000, 2000, 'Send the report to Omar.')],
    [said(5000, 6000, 'So.'), said(6000, 7000, 'So.'), said(7000, 8000, 'Some say so.')],
    [
      said(0, 1000, 'Send the report to Anna.'),
      said(1000, 2000, 'Send the report to Omar.'),
      said(5000, 7000, 'So.'),
      said(7000, 8000, 'Some say so.'),
    ],
  ],
  [
    'late results are sorted in, and invalid times are corrected',
    [said(4000, 5000, 'Then we review')],
    [said(3000, Number.NaN, 'Hello')],
    [said(3000, 3000, 'Hello'), said(4000, 5000, 'Then we review')],
  ],
])('merges windows: %s', (_, existing, incoming, merged) => {
  expect(mergeWindows(existing, incoming)).toEqual(merged);
});

test.each([
  [
    [said(0, 4000, 'We will ship it on Friday.'), said(3000, 6000, 'on Friday. Then we review the numbers')],
    [said(0, 6000, 'We will ship it on Friday. Then we review the numbers')],
  ],
  [
    [said(0, 2000, 'we will ship it on friday'), said(2500, 5000, 'ship it on friday and then review')],
    [said(0, 5000, 'we will ship it on friday')],
  ],
  [
    [said(0, 2000, 'we will ship it on friday'), said(3000, 4000, 'friday we will ship')],
    [said(0, 2000, 'we will ship it on friday')],
  ],
  [
    [said(0, 2000, 'We will ship it.'), said(3000, 4000, 'Who tests?')],
    [said(0, 2000, 'We will ship it.'), said(3000, 4000, 'Who tests?')],
  ],
])('reduces the overlapping windows %j to %j', (windows, kept) => {
  expect(dedupeOverlappingSegments(windows)).toEqual(kept);
});
