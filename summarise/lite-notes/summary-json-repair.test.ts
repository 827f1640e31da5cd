import { expect, test } from 'vitest';
import { repairTruncatedJson } from './summary-json-repair';

test.each([
  ['{"tldr":"We ship', { tldr: 'We ship' }],
  [' {"a":["[one {", "say \\"two\\""', { a: ['[one {', 'say "two"'] }],
  ['{"actions":[{"what":"Call"}', { actions: [{ what: 'Call' }] }],
  ['{"a":[', { a: [] }],
  ['{"a":"}"}\n``` Let me know {', { a: '}' }],
  ['{"a":["one",', null],
  ['{"a":', null],
  ['{"a":"one\\', null],
  ['[1]', null],
  ['Here it is: {"a":1}', null],
])('parses %s', (cut, value) => {
  expect(repairTruncatedJson(cut)).toEqual(value);
});
