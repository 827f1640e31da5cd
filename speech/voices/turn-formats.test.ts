import { expect, test } from 'vitest';
import { parseNemotronOutput, parseTurns } from './turn-formats';

const short = (turns: ReturnType<typeof parseTurns>) =>
  turns.map(({ startMs, endMs, speaker }) => `${startMs}-${endMs}:${speaker}`).join(' ');

test.each([
  [
    '0.000 -- 1.520 speaker_00\r\n12.480 -- 15.020 speaker_01 (0.93)\n3.5 -- 4 SPEAKER 2',
    '0-1520:0 12480-15020:1 3500-4000:2',
  ],
  ['progress 12.50%\nOfflineSpeakerDiarizationConfig(speaker_00)\n1.0 - 2.0 speaker_00\n', ''],
  ['', ''],
])('parses turns from the lines %j', (text, turns) => {
  expect(short(parseTurns(text))).toBe(turns);
});

const rttm = (...speakers: string[]) =>
  speakers.map((name) => `SPEAKER audio 1 3.25 1.5 <NA> <NA> ${name} <NA> <NA>`).join('\n');

test.each([
  ['from the file', '', rttm('spk0', 'spk2'), '3250-4750:0 3250-4750:2'],
  ['counted from 1', '', rttm('spk1', 'spk2', 'spk3'), '3250-4750:0 3250-4750:1 3250-4750:2'],
  ['counted from another number', '', rttm('spk2', 'spk4'), '3250-4750:2 3250-4750:4'],
  ['from the printed output', `loading 100%\n${rttm('A')}\nSPEAKER audio 1 later 2`, '', '3250-4750:0'],
  ['from JSON', '{"segments":[{"start":0.5,"end":"1.25","speaker":"SPEAKER_3"},null,{"start":1}]}', '', '500-1250:3'],
  ['from JSON without turns', '{"model":"v3"}', '', ''],
  ['from a JSON null', 'null', '', ''],
  ['from printed lines', '1 -- 2 speaker_01', '', '1000-2000:1'],
])('parses turns %s', (_, output, file, turns) => {
  expect(short(parseNemotronOutput(output, file))).toBe(turns);
});
