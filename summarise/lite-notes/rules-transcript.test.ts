import { expect, test } from 'vitest';
import { analyseTranscript, formatHintsForChunk, hintsForChunk, isFillerOnlyChunk } from './rules-transcript';

const meta = { startedAt: new Date(2025, 11, 10, 9), attendees: ['Dana'] };
const hintBlock = (transcript: string) => formatHintsForChunk(analyseTranscript(transcript, meta));

test('turns promises, questions and decisions into hints with speaker and date', () => {
  const transcript = [
    "[1:05] Speaker 2: I'll send the deck by Friday.",
    '[2:10] Speaker 1: Can you send the notes?',
    '[2:20] Speaker 1: Could you Ops Team review it by 2025-12-10?',
    'We agreed on the blue one.',
  ].join('\r\n');
  expect(hintBlock(transcript).split('\n')).toEqual([
    'Participants: Dana, Speaker 2, Speaker 1',
    'Meeting date: 2025-12-10',
    'Commitment cues:',
    "- Speaker 2: I'll send the deck by Friday. (due 2025-12-12)",
    '- Speaker 1: Can you send the notes?',
    '- Ops Team: Could you Ops Team review it by 2025-12-10?',
    'Open question cues:',
    '- Speaker 1: Can you send the notes?',
    '- Speaker 1: Could you Ops Team review it by 2025-12-10?',
    'Decision cues:',
    '- : We agreed on the blue one.',
  ]);
  expect(hintBlock('')).toBe('Participants: Dana\nMeeting date: 2025-12-10');
});

test('gives each piece the hints from its own sentences', () => {
  const said = `[0:01] Dana: ${'So it goes on. '.repeat(20)}I'll send the\t deck. Who pays?`;
  const hints = analyseTranscript(said, meta);
  const hintsFor = (chunk: string) => hintsForChunk(hints, chunk);
  expect(hintsFor("[0:01] Dana: So it goes on.\nI'll send the deck.")).toMatchObject({
    commitments: [{ speaker: 'Dana', text: "I'll send the deck." }],
    questions: [],
  });
  expect(hintsFor('[0:01] Dana: Who pays?')).toMatchObject({ commitments: [], questions: [{ text: 'Who pays?' }] });
});

test('recognises small talk', () => {
  const greeting = '[0:00] Dana: Good morning everyone. How are you?';
  expect(isFillerOnlyChunk(greeting)).toBe(true);
  expect(isFillerOnlyChunk(`${greeting} Should we begin?`)).toBe(false);
  expect(isFillerOnlyChunk(`${greeting}\n${'word '.repeat(12)}`)).toBe(false);
});
