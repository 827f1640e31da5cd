import { expect, test } from 'vitest';
import { createSpeakerCuts } from './speaker-cuts';

const turn = (startMs: number, endMs: number, speaker: number) => ({ startMs, endMs, speaker });
const said = [
  { startMs: 0, endMs: 4000, text: 'Shall we begin? Yes, please do.' },
  { startMs: 5000, endMs: 7000, text: 'The budget is approved.' },
];
const speakers = { localName: 'Ann', micSpeech: [{ startMs: 0, endMs: 2000 }] };

test('never duplicates words, however often speakers are separated', () => {
  const cuts = createSpeakerCuts();
  const heardOften = Array.from({ length: 20 }, () => [turn(0, 2000, 0), turn(2000, 7000, 1)]).flat();
  for (let pass = 1; pass <= 20; pass += 1) cuts.cut(said, heardOften.slice(0, 2 * pass));
  const texts = () => cuts.labelled(said, speakers).map(({ speakerName, text }) => `${speakerName}: ${text}`);
  expect(texts()).toEqual(['Ann: Shall we begin?', 'Other: Yes, please do.', 'Other: The budget is approved.']);
  const before = texts();
  cuts.cut(said, [turn(3500, 7000, 1)]);
  cuts.cut(said, [turn(60_000, 61_000, 0)]);
  expect(texts()).toEqual(before);
});

test('finds the user’s words by the microphone if speakers were not separated', () => {
  expect(
    createSpeakerCuts()
      .labelled(said, speakers)
      .map(({ speakerName }) => speakerName),
  ).toEqual(['Ann', undefined]);
});
