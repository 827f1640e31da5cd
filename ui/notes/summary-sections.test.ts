import { expect, test } from 'vitest';
import { normaliseNewNotes } from '../../ai/answered-notes';
import { quickSummary } from '../../ai/quick-summary';
import { readSections, summaryToEdit } from './summary-sections';

const written = `We met.

## Executive Summary
- We ship on Friday.

## Key Decisions Made
- None recorded.

## Action Items
1. Dana writes.

## Discussion Highlights & Context
- Omar was late.

## Open Questions / Blockers
- None recorded.`;

const titles = (summary: string, isEdited: boolean) =>
  readSections(summary, isEdited).sections.map(({ title, items }) => [title, ...items]);

test('shows the most important sections of a summary, or all of them if the user has edited it', () => {
  const matters = [
    ['Summary', 'We ship on Friday.'],
    ['Action items', 'Dana writes.'],
  ];
  expect(titles(written, false)).toEqual(matters);
  const own = '## Before we begin\n- 31. Dezember: Bring cake';
  const nested = '## Rooms\n1. Hall\n   1. Chairs\n2. Garden';
  const changed = summaryToEdit(written)
    .replace(
      /None recorded\.$/,
      'Who pays?\n\n## Catering\n- Not decided yet\n- 1. Mai: Tasting\n\n## Risks\n- None\n\n## Thank you',
    )
    .replace('## Summary', `${own}\n\n${nested}\n\n$&`);
  expect(changed).not.toMatch(/Executive|Key|Blockers/);
  expect(titles(changed, true)).toEqual([
    ['Before we begin', '31. Dezember: Bring cake'],
    ['Rooms', 'Hall', 'Chairs', 'Garden'],
    ...matters,
    ['Discussion highlights', 'Omar was late.'],
    ['Open questions', 'Who pays?'],
    ['Catering', 'Not decided yet', '1. Mai: Tasting'],
    ['Thank you'],
  ]);
  expect(readSections(changed, true).intro).toBe('We met.');
});

test.each([
  ['## Summary\n- We compared tools.\n\n', ['We compared tools.']],
  ['', []],
])('shows what AI has written below other headings in the summary: after %j', (opening, told) => {
  const others = '## Rejected\n- The red one\n\n## Risks\n- None\n\n## Next meeting\nMonday';
  const answer = `${opening}## Decisions\n- We buy the blue one\n\n${others}`;
  expect(titles(normaliseNewNotes(answer, {}), false)).toEqual([
    ['Summary', ...told, '**Rejected**', 'The red one', '**Next meeting**', 'Monday'],
    ['Decisions', 'We buy the blue one'],
  ]);
});

test("removes Tavlo's remark from a quick summary that is opened for editing, and keeps the user's own words", () => {
  const quick = quickSummary('capture', { transcript: '', segments: [{ text: 'We ship.', startMs: 0 }], meta: {} });
  const remark = '_Work offline is on, and on-device AI is not ready yet._';
  expect(summaryToEdit(`${quick}\n${remark}`)).toMatch(/We ship\.[^_]*follow-ups\.$/);
  expect(summaryToEdit(`${written}\n\n_Mine_`)).toMatch(/\n_Mine_$/);
});
