import { expect, test } from 'vitest';
import { supplementBatchFromCommittedProse, supplementBatchFromLiveTail } from './live-supplements';

const pass = [
  { startMs: 0, endMs: 4000, text: 'So we will ship it on Friday, I think.' },
  { startMs: 20_000, endMs: 22_000, text: 'Then we rest.' },
];
const textsOf = (segments: readonly { text: string }[]) => segments.map(({ text }) => text);

test('committed lines that the file pass lacks find their place', () => {
  const prose = '[0:01] we will ship it\n[0:10] But who tests it?\n[0:12] No idea.\n[0:14] [Music]';
  expect(textsOf(supplementBatchFromCommittedProse(pass, prose))).toEqual([
    pass[0]?.text,
    'But who tests it?',
    pass[1]?.text,
  ]);
  expect(supplementBatchFromCommittedProse([], prose)).toEqual([]);
});

test.each([
  [23_400, []],
  [23_600, ['Good night.']],
])('live audio until %i ms adds %j at the end', (horizonMs, added) => {
  const prose = '[0:10] But who tests it?\n[0:22] Good night.\n[0:23] Bye bye then\n[0:23] So';
  const texts = textsOf(supplementBatchFromLiveTail(pass, prose, horizonMs)).slice(pass.length);
  expect(texts).toEqual(added.length ? [...added, 'Bye bye then'] : []);
});
