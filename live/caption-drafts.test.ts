import { expect, test } from 'vitest';
import {
  appendStreamLiveLine,
  appendStreamPartialTail,
  appendTimedFinalStream,
  formatStreamLiveTranscript,
  streamWindowPartial,
} from './caption-drafts';
import { appendTimedFinal } from './caption-lines';

const SHIP = '[0:05] We will ship it.';

test.each([
  [appendTimedFinal, 'We will ship it on Friday.', 9, '[0:09] We will ship it on Friday.'],
  [appendTimedFinal, 'Next item is hiring.', 14, `${SHIP}\n[0:14] Next item is hiring.`],
  [appendTimedFinalStream, 'We will ship it on Friday.', 11, '[0:05] We will ship it on Friday.'],
  [appendTimedFinalStream, 'Next item is hiring.', 12, `${SHIP}\n[0:12] Next item is hiring.`],
  [appendTimedFinalStream, 'we will ship', 30, SHIP],
  [appendStreamLiveLine, 'We will ship it on Friday.', 9, '[0:09] We will ship it on Friday.'],
  [appendStreamLiveLine, 'We will ship it on Friday.', 10, `${SHIP}\n[0:10] We will ship it on Friday.`],
  [appendStreamPartialTail, 'on Friday', 8000, '[0:05] We will ship it. on Friday\n'],
  [appendStreamPartialTail, 'Next item is hiring now', 21_499, `${SHIP}\n[0:21] Next item is hiring now\n`],
  [appendStreamPartialTail, '', 0, `${SHIP}\n`],
  [formatStreamLiveTranscript, 'We', 8000, `${SHIP}\n[0:08] We\n`],
  [formatStreamLiveTranscript, 'We will ship it.', 8000, `${SHIP}\n`],
] as const)('%o adds to a settled line: %j at %d', (append, phrase, at, text) => {
  expect(append(SHIP, phrase, at)).toBe(text);
});

test('finds no open phrase in a window that says nothing new, but takes all text as new if nothing is settled', () => {
  expect([' we will ship it', 'So we will test it '].map((heard) => streamWindowPartial(SHIP, heard))).toEqual([
    '',
    'So we will test it',
  ]);
  expect(appendStreamPartialTail('', 'Hello', Number.NaN)).toBe('[0:00] Hello\n');
  expect(formatStreamLiveTranscript('', '', 0)).toBe('');
});
