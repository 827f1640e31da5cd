import { expect, test } from 'vitest';
import { decode, encode } from './wire';

const there = (value: unknown) => decode(encode(value));

test('decodes values as they were encoded, including bytes at any depth', () => {
  const backing = new Uint8Array([9, 1, 2, 3, 9]);
  const value = [
    'é',
    null,
    undefined,
    Number.NaN,
    { list: [undefined, Number.NEGATIVE_INFINITY, { view: backing.subarray(1, 4) }], empty: new ArrayBuffer(0) },
    new Int16Array([1, -1]),
  ];
  expect(there(value)).toEqual([
    'é',
    null,
    undefined,
    Number.NaN,
    {
      list: [undefined, Number.NEGATIVE_INFINITY, { view: new Uint8Array([1, 2, 3]) }],
      empty: new Uint8Array(),
    },
    new Uint8Array([1, 0, 255, 255]),
  ]);
  expect(there(undefined)).toBeUndefined();
  expect(typeof encode(['plain'])).toBe('string');
});

test.each([
  ['a prototype field', '[{"a":{"__proto__":{"admin":true}}}]'],
  ['an escaped prototype field', '[{"a":{"\\u005f_proto__":{"admin":true}}}]'],
])('removes %s', (_name, json) => {
  expect(Object.keys((decode(json) as { a: object }).a)).toEqual([]);
});

test.each([
  ['a path into a prototype', '[{"a":{}},[["a","__proto__","admin"],"NaN"]]'],
  ['a reference to missing bytes', '[{"a":null},[["a"],5]]'],
])('rejects %s', (_name, json) => {
  expect(() => decode(json)).toThrow();
  expect(({} as Record<string, unknown>).admin).toBeUndefined();
});
