import { expect, test } from 'vitest';
import { createWindowText, settledLength, withoutCutWord } from './window-hearing';

test('tells when each part of a result was said', () => {
  const heard = createWindowText(
    [
      { startMs: 0, endMs: 2000, text: 'We ship it on Friday.' },
      { startMs: 2000, endMs: 2500, text: '[Music]' },
      { startMs: 3000, endMs: 4000, text: 'The budget' },
    ],
    60_000,
  );
  expect(heard.text).toBe('We ship it on Friday. The budget');
  expect(heard.part(0, 21)).toEqual({ text: 'We ship it on Friday.', startMs: 60_000, endMs: 62_000 });
  expect(heard.part(21)).toEqual({ text: 'The budget', startMs: 63_000, endMs: 64_000 });
  expect(heard.part(26)).toEqual({ text: 'budget', startMs: 63_400, endMs: 64_000 });
});

test.each([
  ['We ship it on Friday.', 'We ship it on Friday.', false, ''],
  ['We ship it on Friday. The', 'We ship it on Friday.', false, 'We ship it on Friday.'],
  ['We ship it on Friday. The', 'We ship it', false, ''],
  ['We ship it on Friday. The budget is', '', false, 'We ship it on Friday.'],
  ['Yes. The budget is', 'Yes.', false, ''],
  ['Yes. The budget is approved. And', 'Yes. The budget is approved.', false, 'Yes. The budget is approved.'],
  ['and then we go on and on for ever', '', true, 'and then we go on and'],
  ['and then we go', '', true, ''],
])('of %j, after the previous result %j (too long: %s), settles %j', (phrase, before, isTooLong, settled) => {
  expect(phrase.slice(0, settledLength(phrase, before, isTooLong))).toBe(settled);
});

test.each([
  ['We will ship the beta on to.', 'We will ship the beta', 'We will ship the beta on'],
  ['We will ship.', 'We will ship', 'We will ship'],
  ['We will ship. Then', 'We will ship.', 'We will ship.'],
  ['We will ship.', 'We will ship. Then', 'We will ship.'],
  ['We', '', ''],
])('while somebody is speaking, shows %j after %j as %j', (words, before, shown) => {
  expect(withoutCutWord(words, before)).toBe(shown);
});
