/*
 * Tables of settled and newly heard text check which words count as new, for phrases and for
 * windows that may begin inside a word.
 */
import { expect, test } from 'vitest';
import { newWordsAfter, newWordsInWindow } from './new-words';

test.each([
  ['We will ship on Friday.', 'on Friday. Then we review!', 'Then we review!'],
  ['We will ship on Friday.', 'We will not.', 'We will not.'],
  ['We will ship', 'we will ship', ''],
  ['', 'So.', 'So.'],
])('after %j, the phrase %j adds %j', (settled, phrase, added) => {
  expect(newWordsAfter(settled, phrase)).toBe(added);
});

// In the second row `fry` was misheard: the anchor `the beta on` is found at word 1, so the new
// words start at 1 + 3 + 1 = 5.
test.each([
  ['will ship the beta on Friday', 'hip the beta on Friday. The budget is', 'The budget is'],
  ['will ship the beta on fry', 'hip the beta on Friday. The budget is', 'The budget is'],
  ['we ship it on Friday', 'hip it on Friday. The budget is', 'The budget is'],
  ['will ship it on Friday', 'ip on Friday. The budget is', 'The budget is'],
  ['will ship the beta', 'The budget is approved.', null],
])('after %j, a window with the text %j adds %j', (settled, heard, added) => {
  expect(newWordsInWindow(settled, heard)).toBe(added);
});
