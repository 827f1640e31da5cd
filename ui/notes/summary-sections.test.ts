import { expect, test } from 'vitest';
import { readSections, withReadHeadings } from './summary-sections';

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

test('a summary shows what matters most, and one that somebody has changed all that it holds', () => {
  const matters = [
    ['Summary', 'We ship on Friday.'],
    ['Action items', 'Dana writes.'],
  ];
  expect(titles(written, false)).toEqual(matters);
  const own = '## Before we begin\n- Bring cake';
  const changed = withReadHeadings(written)
    .replace(/None recorded\.$/, 'Who pays?\n\n## Risks\n- Rain')
    .replace('## Summary', `${own}\n\n$&`);
  expect(changed).not.toMatch(/Executive|Key|Blockers/);
  expect(titles(changed, true)).toEqual([
    ['Before we begin', 'Bring cake'],
    ...matters,
    ['Discussion highlights', 'Omar was late.'],
    ['Open questions', 'Who pays?'],
    ['Risks', 'Rain'],
  ]);
  expect(readSections(changed, true).intro).toBe('We met.');
});
