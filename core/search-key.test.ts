import { expect, test } from 'vitest';
import { searchKey } from './search-key';

test.each([
  ['zoe', 'Zoë café', true],
  ['CAFÉ', 'Zoë cafe\u0301', true],
  ['cafe\u0301', 'Zoë café', true],
  ['lodz strasse', 'Łódź  Straße', true],
  ['ガス', 'カ\u3099ス', true],
  // Another letter, not an accent.
  ['カス', 'ガス', false],
])('who types %j finds %j: %s', (typed, text, isFound) => {
  expect(searchKey(text).includes(searchKey(typed))).toBe(isFound);
});
