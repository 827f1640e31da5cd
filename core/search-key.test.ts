import { expect, test } from 'vitest';
import { searchKey } from './search-key';

test.each([
  ['zoe', 'Zoë café', true],
  ['CAFÉ', 'Zoë cafe\u0301', true],
  ['cafe\u0301', 'Zoë café', true],
  ['lodz strasse', 'Łódź  Straße', true],
  ['ガス', 'カ\u3099ス', true],
  // In Japanese, the mark makes a different letter; it isn't an accent.
  ['カス', 'ガス', false],
])('the search %j finds %j: %s', (typed, text, isFound) => {
  expect(searchKey(text).includes(searchKey(typed))).toBe(isFound);
});
