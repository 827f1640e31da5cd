import { expect, test } from 'vitest';
import { createSpeakerRegistry } from './speaker-registry';
import { mapSpeakerStable, seedPostStopTurns } from './stable-speakers';

const turn = (startMs: number, endMs: number, speaker: number) => ({ startMs, endMs, speaker });
const speakersIn = (turns: { speaker: number }[]) => turns.map(({ speaker }) => speaker);

test('recognises a voice by a similar fingerprint, and never takes a short turn for a new voice', () => {
  const registry = createSpeakerRegistry();
  const at = (distance: number) => [1 - distance, Math.sqrt(1 - (1 - distance) ** 2)];
  const heard = [
    registry.registerFingerprint(at(0), 2000),
    registry.registerFingerprint(at(0.26), 300),
    registry.registerFingerprint(at(0.26), 450),
    registry.registerFingerprint(at(0.02), 2000),
    registry.registerFingerprint([0, 0], 2000),
  ];
  expect(heard.map(({ id, created }) => [id, created])).toEqual([
    [0, true],
    [0, false],
    [1, true],
    [0, false],
    [2, true],
  ]);
});

test('gives new turns the numbers of speakers who talked at the same time', () => {
  const known = [turn(0, 200, 0), turn(200, 1000, 1)];
  expect(speakersIn(mapSpeakerStable([turn(0, 1000, 3), turn(2000, 3000, 4)], known))).toEqual([1, 4]);
  expect(speakersIn(mapSpeakerStable([turn(0, 100, 5), turn(100, 200, 6)], known))).toEqual([0, 0]);
});

test.each([
  ['nobody was heard live', [], [turn(0, 100, 5)], [5]],
  ['there were more speakers live', [turn(0, 100, 0), turn(100, 300, 1), turn(300, 400, 2)], [turn(0, 300, 7)], [1]],
  ['two speakers had the same voice live', [turn(0, 1000, 0)], [turn(0, 700, 4), turn(700, 1000, 0)], [0, 1]],
  ["a voice can't be recognised", [turn(0, 1000, 0)], [turn(0, 600, -1), turn(600, 1000, 0)], [-1, 0]],
  ['a number now belongs to another speaker', [turn(5000, 6000, 0)], [turn(0, 900, 0), turn(5000, 6000, 1)], [1, 0]],
])('keeps the speakers of the whole recording when %s', (_, live, turns, expected) => {
  expect(speakersIn(seedPostStopTurns(live, turns))).toEqual(expected);
});
