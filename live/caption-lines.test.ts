import { expect, test } from 'vitest';
import {
  appendStreamVerbatimLine,
  createLineDeduper,
  createLiveDisplay,
  formatLiveStamp,
  stabilizeLiveDisplayPublish,
} from './caption-lines';

test.each([
  [0, '[0:00]'],
  [59.9, '[0:59]'],
  [3725, '[62:05]'],
  [-4, '[0:00]'],
  [Number.NaN, '[0:00]'],
])('formats %d seconds as %s', (seconds, stamp) => {
  expect(formatLiveStamp(seconds)).toBe(stamp);
});

test.each([
  ['', 'We will ship', 5, '[0:05] We will ship'],
  ['[0:05] We will ship', 'We will ship it on Friday.', 9, '[0:05] We will ship it on Friday.'],
  ['[0:05] We will ship it', 'on Friday', 8, '[0:05] We will ship it on Friday'],
  ['[0:05] We will ship it', 'Next item is hiring.', 12, '[0:05] We will ship it Next item is hiring.'],
  ['[0:05] We will ship it.', 'Next item is hiring.', 14, '[0:05] We will ship it.\n[0:14] Next item is hiring.'],
  ['[0:01] We okayed it.\n[0:03] Now the budget, please.', 'We okayed it', 30, null],
])('adds to %j the phrase %j, said after %d s', (prose, phrase, seconds, expected) => {
  expect(appendStreamVerbatimLine(prose, phrase, seconds)).toBe(expected ?? prose);
});

const SHIPPED = '[0:05] We will ship it on Friday.';

test.each([
  [[], 'Next item', 1499, ['[0:01] Next item']],
  [[], 'Next item', 1500, ['[0:02] Next item']],
  [[SHIPPED], '', 0, [SHIPPED]],
  [[SHIPPED], 'We will ship it on Friday and', 9000, [SHIPPED]],
  [[SHIPPED], 'We', 9000, [SHIPPED]],
  [
    [SHIPPED],
    'We will ship it on Friday and review on Monday',
    9000,
    ['[0:09] We will ship it on Friday and review on Monday'],
  ],
  [[SHIPPED], 'Next item is hiring', 21_000, [SHIPPED, '[0:21] Next item is hiring']],
])('with the settled lines %j, shows the phrase %j at %d ms as %j', (lines, phrase, offsetMs, shown) => {
  expect(createLiveDisplay()(lines, phrase, offsetMs)).toEqual(shown);
});

const REPETITIONS = [
  [['[0:01] We will ship it on Friday.', '[0:04] ship it on Friday'], ['[0:01] We will ship it on Friday.']],
  [['[0:05] We will ship it on Friday', '[0:09] We will ship it on Fridays'], ['[0:05] We will ship it on Fridays']],
  [
    ['[0:01] We okayed it.', '[0:10] Okay.', '[0:12] Good.'],
    ['[0:01] We okayed it.', '[0:12] Good.'],
  ],
] as const;

test.each(REPETITIONS)('reduces the lines %j to %j', (lines, kept) => {
  expect(createLineDeduper()(lines)).toEqual(kept);
});

test('gives the same result whether it continues from earlier lines or starts anew', () => {
  const [display, dedupe] = [createLiveDisplay(), createLineDeduper()];
  const heard = Array.from({ length: 400 }, (_, i) => `[${i}:00] Line ${i} tells of item ${i % 97}.`);
  const lines = [...REPETITIONS.flatMap(([some]) => some), ...heard];
  for (const count of [3, 7, 5, 400, 390, 392, 2, 407]) {
    const now = [...lines.slice(0, count - 1), `${lines[count - 1]} And more.`];
    const shown = display(now, 'tells of item 96', 0);
    expect(shown).toEqual(createLiveDisplay()(now, 'tells of item 96', 0));
    expect(dedupe(shown)).toEqual(createLineDeduper()(shown));
  }
});

test('keeps lines that were already shown when there are fewer, except for the last', () => {
  const shown = ['[0:01] Hello everyone.', '[0:04] Let us start with the budget'];
  expect(stabilizeLiveDisplayPublish(shown, ['[0:01] Hello everyone.'])).toEqual(['[0:01] Hello everyone.']);
  const three = ['[0:01] First.', '[0:02] Second.', '[0:03] Third'];
  expect(stabilizeLiveDisplayPublish(three, ['[0:09] Fourth'])).toEqual([...three.slice(0, 2), '[0:09] Fourth']);
});
