import { expect, test } from 'vitest';
import { cardBeside, cardLayout, cardsBetween } from './card-layout';

test.each([
  [259, 1],
  [541, 1],
  [542, 2],
  [1132, 4],
])('fits cards of at least 260 px into a width of %i px: %i in a row', (width, columns) => {
  expect(cardLayout(width, 10).columns).toBe(columns);
});

test('draws only the visible rows of ten thousand cards', () => {
  const layout = cardLayout(1132, 10_000);
  const row = (number: number) => number * layout.rowStep;
  expect(cardsBetween(layout, -480, row(2) - 1, 10_000)).toEqual({ first: 0, end: 8 });
  expect(cardsBetween(layout, row(100) + 1, row(102) + 1, 10_000)).toEqual({ first: 400, end: 412 });
  expect(cardsBetween(layout, row(2499), row(2600), 9_998)).toEqual({ first: 9_996, end: 9_998 });
  expect(cardsBetween(layout, row(9_000), row(9_001), 10)).toEqual({ first: 10, end: 10 });
});

test.each([
  ['ArrowRight', 1, false, 2],
  ['ArrowRight', 1, true, 0],
  ['ArrowLeft', 0, false, 0],
  ['ArrowDown', 1, false, 5],
  // There is no card directly below, so this moves to the end of the last row.
  ['ArrowDown', 7, false, 9],
  ['ArrowUp', 2, false, 2],
  ['End', 3, false, 9],
  ['Enter', 3, false, null],
])('moves with %s from card %i (right to left: %s) to %s', (key, from, rightToLeft, to) => {
  expect(cardBeside(key, from, cardLayout(1132, 10), 10, rightToLeft)).toBe(to);
});
