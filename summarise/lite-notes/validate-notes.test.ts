import { expect, onTestFinished, test, vi } from 'vitest';
import { copiesTranscriptLine, transcriptLines } from './copy-guard';
import { emptyLists, type LightNotes } from './light-notes';
import { normalizeLightData } from './normalise-notes';
import { renderLightMarkdown } from './render-notes';
import { NO_DATE } from './resolve-relative-due';
import { validateLightHard, validateLightQuality } from './validate-notes';

const meta = { startedAt: new Date(2025, 11, 10, 9), attendees: ['Dana Reyes'] };
const spoken = 'the new price table goes out to all customers before the end of this month';
const transcript = `[0:01] Omar: ${spoken}.\nWho pays for the printing of the new price table in March?`;
const notes: LightNotes = {
  ...emptyLists(),
  tldr: 'Customers get new prices soon.',
  title: 'Prices',
  tags: ['prices'],
};
const action = (owner: string, what = 'Print it') => ({ owner, what, due: NO_DATE });

test.each<[string | null, Partial<LightNotes>]>([
  [null, { actions: [action('dana reyes'), action('Omar'), action('everyone')] }],
  [null, { openQuestions: ['Who pays for the printing of the new price table in March?'] }],
  [null, { tags: ['billing', 'legal', 'release', 'prices'] }],
  ['summary too short', { tldr: 'Okay, here is the summary:' }],
  [null, { tags: ['Release', 'billing', 'legal'], highlights: ['The memory leak is fixed by next Wednesday'] }],
  ['summary asks a question', { tldr: 'I need more context on the prices.' }],
  ['prompt leak', { decisions: ['Single most important takeaway'] }],
  ['summary copies transcript', { tldr: `Omar: ${spoken}` }],
  ['summary copies transcript', { decisions: [spoken] }],
  ['summary copies speakers', { highlights: ['Dana: Omar: prices rise'] }],
  ['invented action owner', { actions: [action('Zed')] }],
  ['action copies transcript', { actions: [action('Omar', spoken)] }],
])('%s: %o', (reason, written) => {
  expect(validateLightHard({ ...notes, ...written }, transcript, meta)).toBe(reason);
});

test('an example is looked for where it was sent, and what somebody has said is no prompt', () => {
  const [billing, kitchen] = [
    { tags: ['Release', 'billing', 'legal'] },
    { highlights: ['The office kitchen stays closed'] },
  ];
  vi.stubEnv('TAVLO_LITE_FEWSHOT', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const echo of [billing, kitchen]) {
    expect(validateLightHard({ ...notes, ...echo }, transcript, meta)).toBe('summary echoes prompt example');
  }
  const shown = { ...notes, decisions: ['Teams show one concrete deliverable'] };
  expect(validateLightHard(shown, transcript, meta)).toBe('prompt leak');
  expect(validateLightHard(shown, 'Omar: So each team shows one Concrete deliverable.', meta)).toBeNull();
});

test.each([
  ['the new price table goes out to', false, true],
  ['the new price table goes out to all customers', true, true],
  ['all customers get a new table of prices before the month ends', false, false],
  ['goes table', false, false],
  ['', false, false],
])('%j copies what was said: %s, strictly: %s', (fragment, relaxed, strict) => {
  const lines = transcriptLines(transcript);
  expect([false, true].map((isStrict) => copiesTranscriptLine(fragment, lines, isStrict))).toEqual([relaxed, strict]);
});

test('a speaker is taken off a note, a topic stays', () => {
  const texts = {
    title: 'Phoenix: prices',
    highlights: ['Dana: It works', 'Omar: It is late', 'Marketing: no budget'],
  };
  expect(normalizeLightData(texts, { ...meta, transcript })).toMatchObject({
    title: 'Phoenix: prices',
    highlights: ['It works', 'It is late', 'Marketing: no budget'],
  });
});

test('notes are written for the user', () => {
  const written = renderLightMarkdown({
    ...notes,
    decisions: ['Prices rise...', ' ', 'At last!'],
    actions: [{ ...action('Omar'), due: '2025-12-12' }, action('Unassigned')],
    openQuestions: ['Who pays?'],
  });
  expect(written).toBe(`## Executive Summary

Customers get new prices soon.

## Key Decisions Made

- Prices rise.
- At last!

## Action Items

- Print it — Omar (due 2025-12-12)
- Print it — Unassigned

## Discussion Highlights & Context

- None recorded.

## Open Questions / Blockers

- Who pays?
`);
});

test('what is only doubtful is told to the log', () => {
  const doubtful = {
    ...notes,
    tldr: 'One. Two. Three. Four.',
    title: 'Notes',
    highlights: ['See https://example.com/a'],
  };
  expect(validateLightQuality(doubtful, transcript, meta)).toEqual([
    'tldr length',
    'generic title',
    'too few tags',
    'URL not in transcript',
  ]);
  expect(validateLightQuality(doubtful, 'http://example.com/a/b', meta)).not.toContain('URL not in transcript');
});
