import { expect, test } from 'vitest';
import {
  extendLivePhrase,
  isContinuationFragment,
  mergeSpokenLine,
  peelLeadingLiveSentence,
  shouldCommitLiveText,
  splitLongLiveCommit,
} from './caption-phrases';

test.each([
  ['We will ship', ' We will ship it on Friday.', 'replace'],
  ['We will ship it on Friday.', 'We will ship', 'skip'],
  ['We will ship', 'we will ship!', 'replace'],
  ['We will ship', 'We will ship', 'skip'],
  ['We will ship', 'Then we review', 'append'],
  ['', 'Then we review', 'append'],
  ['We will ship', ' ', 'skip'],
])('after the line %j, the text %j leads to: %s', (line, text, kind) => {
  expect(mergeSpokenLine(line, text)).toEqual(kind === 'skip' ? { kind } : { kind, text: text.trim() });
});

test.each([
  ['We ship it on Friday.', 'and rest', 12, true],
  ['We ship it on Friday.', 'and rest', 13, false],
  ['We ship it on', 'Friday or on Monday', 10, true],
  ['We ship it on Friday.', 'Then we all rest', 1, false],
  ['We ship it on Friday.', 'Yes we do', 8, true],
  ['We ship it on', 'and then we rest for more than a week', 0, false],
])('the line %j continues with %j after %i s: %s', (line, text, gapSeconds, goesOn) => {
  expect(isContinuationFragment(line, text, gapSeconds)).toBe(goesOn);
});

test.each([
  ['Yes.', false],
  ['Yes, “okay.”', true],
  ['so we all go there now', true],
  ['we understand everything, therefore', false],
  ['we understand everything, therefore,,', true],
])('%j is long enough for a line: %s', (text, worth) => {
  expect(shouldCommitLiveText(text)).toBe(worth);
});

const sentence = (length: number, word = 'word') => `${`${word} `.repeat(length).slice(0, length - 2)}x.`;

test('splits the first sentence off a long phrase only if it is long enough for a line', () => {
  const rest = sentence(200);
  const head = `${'word '.repeat(9)}at 3.5.`;
  expect(peelLeadingLiveSentence(`${head}  ${rest}`)).toEqual({ head, tail: rest });
  expect(peelLeadingLiveSentence(`${'longerwords '.repeat(8)}end. ${rest}`)).toBeNull();
  expect(peelLeadingLiveSentence(`${'be '.repeat(9)}end. ${rest}`)).toBeNull();
  expect(peelLeadingLiveSentence(`${head} ${sentence(50)}`)).toBeNull();
});

test('splits long text only between sentences', () => {
  const three = [sentence(90), sentence(90, 'next'), sentence(90, 'last')];
  expect(splitLongLiveCommit(three.join(' '))).toEqual([`${three[0]} ${three[1]}`, three[2]]);
  expect(splitLongLiveCommit(sentence(260))).toEqual([sentence(260)]);
  expect(splitLongLiveCommit(`${sentence(260)} Yes.`)).toEqual([sentence(260), 'Yes.']);
  expect(splitLongLiveCommit(' ')).toEqual([]);
});

test.each([
  ['We will ship it on Friday.', 'Friday. Then review', 'We will ship it on Friday. Then review'],
  ['We will ship it on Friday.', 'on friday', 'We will ship it on Friday.'],
  ['We will ship', 'Something else entirely', 'Something else entirely'],
  ['', ' So ', 'So'],
])('merges the open phrase %j and the result %j into %j', (open, hearing, phrase) => {
  expect(extendLivePhrase(open, hearing)).toBe(phrase);
});
