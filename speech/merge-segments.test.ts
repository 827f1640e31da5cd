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
    'a longer hearing revises the first',
    [said(0, 3000, 'We will ship it', { speaker: 2 })],
    [said(2000, 5000, 'We will ship it on Friday')],
    [said(0, 5000, 'We will ship it on Friday', { speaker: 2 })],
  ],
  [
    'the same words widen the first',
    [said(0, 2000, 'Okay, thanks!')],
    [said(1500, 3000, 'okay thanks so'), said(2900, 3200, '[Music]')],
    [said(0, 3000, 'okay thanks so')],
  ],
  [
    'what is said again later stays',
    [said(0, 2000, 'Okay, thanks!')],
    [said(2100, 3000, 'okay thanks')],
    [said(0, 2000, 'Okay, thanks!'), said(2100, 3000, 'okay thanks')],
  ],
  [
    'sentences of one hearing that begin alike are two, a loop is one',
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
    'late arrivals find their place, broken times are mended',
    [said(4000, 5000, 'Then we review')],
    [said(3000, Number.NaN, 'Hello')],
    [said(3000, 3000, 'Hello'), said(4000, 5000, 'Then we review')],
  ],
])('merging windows: %s', (_, existing, incoming, merged) => {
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
])('of overlapping windows %j stays %j', (windows, kept) => {
  expect(dedupeOverlappingSegments(windows)).toEqual(kept);
});
