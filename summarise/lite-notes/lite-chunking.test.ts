import { expect, test } from 'vitest';
import { activeProfile, lightFitsOneCall, PROFILES } from './lite-chunking';

test.each([PROFILES.a, PROFILES.c])(
  'profile $id summarises a transcript of $singleCallWords words in one call',
  (profile) => {
    // A contraction counts as two words, and a dash as none.
    const transcript = `don't – ${'word, '.repeat(profile.singleCallWords - 2)}`;
    expect(lightFitsOneCall(transcript, profile)).toBe(true);
    expect(lightFitsOneCall(`${transcript} more`, profile)).toBe(false);
  },
);

test('selects the smaller pieces only for "a"', () => {
  expect([' A ', 'b', '', undefined].map((TAVLO_LITE_CHUNK) => activeProfile({ TAVLO_LITE_CHUNK }).id)).toEqual([
    'a',
    'c',
    'c',
    'c',
  ]);
});
