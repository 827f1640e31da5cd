import { expect, test } from 'vitest';
import { parseSrt } from './srt';

test('converts subtitles to segments', () => {
  const subtitles = [
    '1\r\n00:00:00,000 --> 00:00:02,500\r\n <i>We will</i> ship\r\nit.\r\n',
    '2\n00:00:02,500 --> 00:00:04,000\n<b> </b>\n',
    'no cue\n',
    '3\n01:01:02.5 --> nonsense\nYes.',
  ].join('\n');
  expect(parseSrt(subtitles)).toEqual([
    { startMs: 0, endMs: 2500, text: 'We will ship it.' },
    { startMs: 3_662_005, endMs: 0, text: 'Yes.' },
  ]);
});
