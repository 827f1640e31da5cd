import { expect, test } from 'vitest';
import { filterLiveTranscriptText, pcmHasSpeech, removeNonSpeechText } from './speech-filter';

test.each([
  ['[BLANK_AUDIO]', '[ blank audio ]', '[Music]', '[ Music ] (dog barks)', '(upbeat music)', '*laughs*', '[ [ ['],
  ['Thanks for watching!', 'Please subscribe to my channel', 'See you next time', 'Subscribe.', 'Have a great weekend'],
  ['Click, so you can subscribe and like it', "Don't forget the new videos", 'Stream it, and stay tuned'],
  ['Thank you.', 'Bye!', 'Mm-hmm.', 'Uh huh', 'Sighs', '(exhales).'],
  ['3, 2, 1', '2024', '{[()]} {[()]}', '', '  '],
])('drops %j, %j and similar texts from captions', (...texts) => {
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
])('keeps the speech in %j', (text, cleaned) => {
  expect(filterLiveTranscriptText(text)).toBe(cleaned);
});

const kept = (...texts: string[]) => removeNonSpeechText(texts.map((text) => ({ text }))).map(({ text }) => text);

test('keeps real sentences and numbers in stored transcripts, but drops invented ones', () => {
  const said = [
    'Have a great weekend, and please send me the contract by Monday.',
    'We use Google Analytics.',
    'Can you stop the video?',
    'You must turn on notifications.',
    'They subscribe to the channel.',
    'See you in the next meeting on Tuesday.',
    'Uh-huh.',
    'You.',
    '$50,000.',
    '10:30.',
  ];
  expect(kept(...said)).toEqual(said);
  const invented = [
    'Thanks for watching! See you in the next video.',
    'Please subscribe to our channel.',
    'Subtitles by the Amara.org community',
    'Thank you. Thank you.',
    '[Music]',
    '♪♪',
    '...',
    'you',
  ];
  expect(kept(...invented).filter(Boolean)).toEqual([]);
});

test('keeps a part of a sentence even if it looks like an invented phrase', () => {
  const cut = ['He wants to say to all of you who have come here today a big', 'thank you.', 'Thank you.'];
  expect(kept(...cut)).toEqual([cut[0], cut[1], '']);
  expect(kept('Thank you', 'for the report, Dana.')).toEqual(['Thank you', 'for the report, Dana.']);
});

test('recognises speech from a level of 40', () => {
  const tone = (level: number) => new Uint8Array(new Int16Array(160).fill(level).buffer);
  expect([39, 40, -40].map((level) => pcmHasSpeech(tone(level)))).toEqual([false, true, true]);
  expect([new Uint8Array(0), new Uint8Array(1)].map((pcm) => pcmHasSpeech(pcm, 0))).toEqual([false, false]);
});
