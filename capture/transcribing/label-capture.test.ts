import { expect, test } from 'vitest';
import { nameVoices, transcriptOf } from './label-capture';

const talk = [
  { startMs: 0, endMs: 3000, text: 'Welcome to this webinar.' },
  { startMs: 9000, endMs: 11_000, text: 'Nice.' },
];
const heard = (micSpeech?: { startMs: number; endMs: number }[]) =>
  transcriptOf(nameVoices(talk, { micSpeech, localName: 'Ann Lee' }));

test("attributes only what the microphone heard to the user while voices can't be told apart", () => {
  expect(heard([])).toBe('[0:00] Welcome to this webinar.\n\n[0:09] Nice.');
  expect(heard([{ startMs: 9000, endMs: 11_000 }])).toBe('[0:00] Welcome to this webinar.\n\n[0:09] Ann Lee: Nice.');
  expect(heard()).toBe('[0:00] Ann Lee: Welcome to this webinar.\n\n[0:09] Ann Lee: Nice.');
});

test('takes a single voice on a phone for its owner, and numbers several voices', () => {
  const said = (...voices: number[]) =>
    transcriptOf(
      nameVoices(
        talk.map((segment, i) => ({ ...segment, speaker: voices[i] })),
        { localName: 'Ann Lee' },
      ),
    );
  expect(said(1, 1)).toBe('[0:00] Ann Lee: Welcome to this webinar.\n\n[0:09] Ann Lee: Nice.');
  expect(said(1, 2)).toBe('[0:00] Speaker 1: Welcome to this webinar.\n\n[0:09] Speaker 2: Nice.');
});
