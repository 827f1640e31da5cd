import { expect, test } from 'vitest';
import { highlightableNames, segmentParticipantNames } from '../people/participant-names';
import {
  paragraphsHeardAt,
  parseTranscriptBlocks,
  parseTranscriptForDisplay,
  parseTranscriptParagraphs,
} from './transcript-display';

test('splits the transcript of a capture into paragraphs with their times', () => {
  const text =
    '[0:05–0:12] Ann: Hello\nthere: all\r\n\r\n[1:00:05] Bob: late\n\n[12:03]no speaker\n\n[12:05] It is 10:30 now';
  expect(parseTranscriptParagraphs(text)).toEqual([
    { start: '0:05', startSec: 5, endSec: 12, speaker: 'Ann', text: 'Hello\nthere: all' },
    { start: null, startSec: 0, endSec: 0, speaker: null, text: '[1:00:05] Bob: late' },
    { start: '12:03', startSec: 723, endSec: 723, speaker: null, text: 'no speaker' },
    { start: '12:05', startSec: 725, endSec: 725, speaker: null, text: 'It is 10:30 now' },
  ]);
});

test.each([
  [0, []],
  [0.5, [0]],
  [4.4, [0]],
  [4.5, [1, 2]],
  [9.2, [3]],
  [12.5, []],
  [20, [5]],
  [900, [5]],
])('at %d s the paragraphs %j are heard', (seconds, heard) => {
  const text =
    '[0:01] Ann: One\n\n[0:05] Ann: Two\n\n[0:05] Bob: Too\n\n[0:09–0:12] Ann: Three\n\nNo time\n\n[0:20] Bob: Last';
  expect(paragraphsHeardAt(parseTranscriptParagraphs(text), seconds)).toEqual(heard);
});

test('gives a repeated block an id of its own', () => {
  expect(parseTranscriptBlocks('[0:01] Ann: Yes\n\n[0:01] Ann: Yes').map(({ id }) => id)).toEqual([
    '0:01:Ann:Yes:1',
    '0:01:Ann:Yes:2',
  ]);
});

test.each([
  [
    'lines with times',
    '[0:05] Ann: Hello\r\n[1:00:05–1:00:09] Zoë O’Neil-Smith: Late\n[100:10] Ann: More\nplain',
    [
      ['0:05', 'Ann', 'Hello'],
      ['1:00:05–1:00:09', 'Zoë O’Neil-Smith', 'Late'],
      ['100:10', 'Ann', 'More'],
      ['', '', 'plain'],
    ],
  ],
  [
    'paragraphs if its times are ranges',
    '[0:05-0:09] Ann: Hello\nthere\n\n[0:10-0:12] no label',
    [
      ['0:05-0:09', 'Ann', 'Hello\nthere'],
      ['', '', '[0:10-0:12] no label'],
    ],
  ],
  [
    'one paragraph if its blank lines contain carriage returns',
    'Ann: a\r\n\r\nBob: b',
    [['', 'Ann', 'a\r\n\r\nBob: b']],
  ],
])('reads the transcript of a meeting as %s', (_, text, expected) => {
  expect(parseTranscriptForDisplay(text).map(({ stamp, speaker, text }) => [stamp, speaker, text])).toEqual(expected);
});

test('marks the longest form of a name, and never a name inside a word', () => {
  const people = ['Ann Lee', ' ann  lee', 'Ann Marsh', 'Bo Marsh', 'X'];
  expect(highlightableNames(people)).toEqual(['Ann Marsh', 'Bo Marsh', 'Ann Lee', 'Bo']);
  const [word] = segmentParticipantNames('Will says that we will ship it.', ['Will Levi']).slice(1);
  expect(word).toEqual({ kind: 'text', value: ' says that we will ship it.' });
  expect(segmentParticipantNames('BO MARSH (Bo) and Bob', people)).toEqual([
    { kind: 'name', value: 'Bo Marsh' },
    { kind: 'text', value: ' (' },
    { kind: 'name', value: 'Bo' },
    { kind: 'text', value: ') and Bob' },
  ]);
});
