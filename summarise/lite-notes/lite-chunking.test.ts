import { expect, test } from 'vitest';
import { activeProfile, lightFitsOneCall, PROFILES } from './lite-chunking';

test.each([PROFILES.a, PROFILES.c])(
  'profile $id takes a transcript of $singleCallWords words in one call',
  (profile) => {
    // A contraction is two words, a dash none.
    const transcript = `don't – ${'word, '.repeat(profile.singleCallWords - 2)}`;
    expect(lightFitsOneCall(transcript, profile)).toBe(true);
    expect(lightFitsOneCall(`${transcript} more`, profile)).toBe(false);
  },
);

test('only "a" selects the smaller pieces', () => {
  expect([' A ', 'b', '', undefined].map((TAVLO_LITE_CHUNK) => activeProfile({ TAVLO_LITE_CHUNK }).id)).toEqual([
    'a',
    'c',
    'c',
    'c',
  ]);
});
