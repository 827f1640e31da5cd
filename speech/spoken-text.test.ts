import { expect, test } from 'vitest';
import {
  dropRedundantRunOnTail,
  novelSuffixAfterCommitted,
  phraseContainedIn,
  spokenOverlap,
  trimNeighborWordOverlap,
} from './spoken-text';

test.each([
  ['Good-bye', 'goodbye', true],
  ['we will ship it on friday', 'We will ship it on Monday.', true],
  ['I', 'It is raining', true],
  ['We review the numbers', 'Then we review the numbers', false],
  ['...', 'We will ship', false],
])('decides whether %j and %j say the same: %s', (a, b, same) => {
  expect([spokenOverlap(a, b), spokenOverlap(b, a)]).toEqual([same, same]);
});

test.each([
  ['We will ship on Friday.', 'on Friday. Then we review the numbers!', 'Then we review the numbers!'],
  ['Today we will ship on Friday', 'we will ship', ''],
  ['First we talk, then we ship', 'we talk about “Zoé”', 'about “Zoé”'],
  ['we will ship on friday', 'I think so', 'think so'],
  ['', ' Hello there ', 'Hello there'],
  ['Hello there', '…', ''],
])('finds that after %j, the text %j adds %j', (committed, candidate, novel) => {
  expect(novelSuffixAfterCommitted(committed, candidate)).toBe(novel);
});

test('removes words that two neighbours share from the second one, if there are at least three', () => {
  expect(trimNeighborWordOverlap('We ship it on Friday.', 'It, on Friday: then we rest.')).toBe('then we rest.');
  expect(trimNeighborWordOverlap('We ship it on Friday.', 'On Friday we rest.')).toBe('On Friday we rest.');
});

test.each([
  ['We ship on Friday. we ship on friday and then', 'We ship on Friday.'],
  ['We ship on Friday. then we review numbers', 'We ship on Friday. then we review numbers'],
  ['Right. no no no no no no no no no no no no', 'Right.'],
  ['We ship on Friday. Yes. we ship on Friday', 'We ship on Friday. Yes.'],
])('removes only repetitions from the end of %j', (text, kept) => {
  expect(dropRedundantRunOnTail(text)).toBe(kept);
});

test('finds a phrase within words, because it compares characters', () => {
  expect(phraseContainedIn('Art!', 'the start')).toBe(true);
  expect(phraseContainedIn('?', 'the start')).toBe(false);
});
