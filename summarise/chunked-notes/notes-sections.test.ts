import { expect, test } from 'vitest';
import { dedupeSections, fixSections, renderNotes } from './notes-sections';

/** Returns the items of each section, without their markers. */
const itemsOf = (markdown: string) =>
  markdown
    .split(/^## .*$/m)
    .map((part) =>
      part
        .split('\n')
        .filter(Boolean)
        .map((line) => line.replace(/^- /, '')),
    )
    .slice(1);

const actionFrom = (owner: string, task: string, source = 'Tomas and Ines talk.', attendees = ['Tomas Berg']) =>
  itemsOf(renderNotes({ summary: [], actions: [{ owner, task }] }, source, attendees));
const NONE = ['None noted.'];

test.each([
  ['Ines', 'Ines will send the deck...', [NONE, NONE, ['Ines will send the deck.']]],
  ['Maria', 'call the bank', [NONE, NONE, ['Call the bank.']]],
  ['Ines', 'Agreed to ship the beta', [NONE, ['Ship the beta.'], NONE]],
  ['', 'Agreed: ship it', [NONE, ['Agreed: ship it.'], NONE]],
  ['Ines', 'About 3 weeks', [['Ines: About 3 weeks.'], NONE, NONE]],
  ['Ines', '- ', [NONE, NONE, NONE]],
])('puts an action of "%s" to "%s" into the right section', (owner, task, sections) => {
  expect(actionFrom(owner, task)).toEqual(sections);
});

test.each([
  ['Tomas', true],
  ["Tomas's team", true],
  ['Tom', false],
])('decides whether %s belongs to the meeting: %s', (owner, isKnown) => {
  expect(actionFrom(owner, 'call', 'Nobody speaks.')[2]).toEqual([isKnown ? `${owner} will call.` : 'Call.']);
});

test("sorts the model's own markdown into the three sections", () => {
  const free = `The team met. 0:12
## Summary of the meeting
- **Ines** will be away
- Tomas will call the bank

**Next steps:**
1. Send the deck
- None noted
### Decisions
- **Task:** We need to, no
- **Action:** Ines needs to pay
* Ship on Friday`;
  expect(fixSections(free)).toBe(`## Summary

The team met. 0:12
- **Ines** will be away

## Decisions

- **Task:** We need to, no
* Ship on Friday

## Action items

1. Send the deck
- Ines needs to pay
- Tomas will call the bank
`);
});

test('keeps a repeated item once, in its fuller wording and its first place', () => {
  const notes = renderNotes({
    summary: ['They talked about the launch'],
    decisions: ['Decision: ship the beta', 'Owner: task'],
    actions: ['Ship the beta to all of the customers', 'Action: ship the beta on Friday', 'Ship beta'],
  });
  expect(itemsOf(dedupeSections(notes))).toEqual([
    ['They talked about the launch.'],
    ['ship the beta.'],
    ['Ship the beta to all of the customers.', 'ship the beta on Friday.'],
  ]);
});
