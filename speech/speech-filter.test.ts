import { expect, test } from 'vitest';
import { filterLiveTranscriptText, pcmHasSpeech } from './speech-filter';

test.each([
  ['[BLANK_AUDIO]', '[ blank audio ]', '[Music]', '[ Music ] (dog barks)', '(upbeat music)', '*laughs*', '[ [ ['],
  ['Thanks for watching!', 'Please subscribe to my channel', 'See you next time', 'Subscribe.', 'Have a great weekend'],
  ['Click, so you can subscribe and like it', "Don't forget the new videos", 'Stream it, and stay tuned'],
  ['Thank you.', 'Bye!', 'Mm-hmm.', 'Uh huh', 'Sighs', '(exhales).'],
  ['3, 2, 1', '2024', '{[()]} {[()]}', '', '  '],
])('nobody said %j, %j or the like', (...texts) => {
  expect(texts.filter((text) => filterLiveTranscriptText(text) !== '')).toEqual([]);
});

test.each([
  ['So we agreed (laughter) on Friday [Music playing]', 'So we agreed on Friday'],
  ['[[ We  start ]]', 'We start'],
  ['Thank you very much.', 'Thank you very much.'],
  ['Bye bye', 'Bye bye'],
  ['Room 2024', 'Room 2024'],
  ['The video shows the new channel', 'The video shows the new channel'],
  ['(a) (b) (c) are the options we have today', '(a) (b) (c) are the options we have today'],
])('%j is speech', (text, cleaned) => {
  expect(filterLiveTranscriptText(text)).toBe(cleaned);
});

test('speech begins at a level of 40', () => {
  const tone = (level: number) => new Uint8Array(new Int16Array(160).fill(level).buffer);
  expect([39, 40, -40].map((level) => pcmHasSpeech(tone(level)))).toEqual([false, true, true]);
  expect([new Uint8Array(0), new Uint8Array(1)].map((pcm) => pcmHasSpeech(pcm, 0))).toEqual([false, false]);
});
