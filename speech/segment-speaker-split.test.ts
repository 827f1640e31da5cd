import { expect, test } from 'vitest';
import { splitSegmentsAtSpeakerTurns } from './segment-speaker-split';

const segment = { startMs: 0, endMs: 10_000, text: 'one two three four five six seven eight nine ten' };
const turn = (startMs: number, endMs: number, speaker: number) => ({ startMs, endMs, speaker });

test('splits a segment where the speaker changes, and keeps the word at the border on both sides', () => {
  expect(splitSegmentsAtSpeakerTurns([segment], [turn(5500, 12_000, 1), turn(0, 5500, 0)])).toEqual([
    { startMs: 0, endMs: 5500, text: 'one two three four five six', speaker: 0 },
    { startMs: 5500, endMs: 10_000, text: 'six seven eight nine ten', speaker: 1 },
  ]);
});

test('does not split a segment at overlapping turns of the same speaker', () => {
  const passes = Array.from({ length: 500 }, (_, i) => turn(i * 10, 5000 + i * 10, 1));
  expect(splitSegmentsAtSpeakerTurns([segment], passes)).toEqual([{ ...segment, speaker: 1 }]);
  expect(splitSegmentsAtSpeakerTurns([segment], [turn(10_000, 11_000, 1)])).toEqual([segment]);
});
