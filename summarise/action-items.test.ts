import { expect, test } from 'vitest';
import { readActionItem, writeActionItem } from './action-items';

test.each([
  ['Send the report to Omar — Dana (due 2025-12-15)', 'Dana', 'Send the report to Omar', '2025-12-15'],
  ['Call Omar — Speaker 2', 'Speaker 2', 'Call Omar'],
  ['Call Omar — Dana Reyes', 'Dana Reyes', 'Call Omar'],
  ['Dana — Call Omar', 'Dana', 'Call Omar'],
  ['Fresh flowers — Ludwig van der Berg', 'Ludwig van der Berg', 'Fresh flowers'],
  ['Print the labels — Dana & Omar', 'Dana & Omar', 'Print the labels'],
  ['Cake — Unassigned', undefined, 'Cake'],
  ['Jean-Luc: send the deck (due 2025-12-15)', 'Jean-Luc', 'send the deck', '2025-12-15'],
  ['[ ] **Dana Reyes:** Send it', 'Dana Reyes', 'Send it'],
  ['**Dana** — Call Omar', 'Dana', 'Call Omar'],
  ['Dana: Ask about prices — and tax', 'Dana', 'Ask about prices — and tax'],
  ['Call Lena at 10:30', undefined, 'Call Lena at 10:30'],
  ['Read https://x.io/plan', undefined, 'Read https://x.io/plan'],
  ['**Fix the label:** it has a typo', undefined, '**Fix the label:** it has a typo'],
  ['Ask management about the prices – Dana, Friday', undefined, 'Ask management about the prices – Dana, Friday'],
  ['Due: Friday', undefined, 'Due: Friday'],
  ['By Friday: send it', undefined, 'By Friday: send it'],
  ['TODO: send it – Monday', undefined, 'TODO: send it – Monday'],
  ['**Action:** Send it', undefined, '**Action:** Send it'],
  ['Book a room (due Friday)', undefined, 'Book a room (due Friday)'],
])('reads the owner, task and date in: %s', (item, owner, task, due?: string) => {
  expect(readActionItem(item)).toEqual({ ...(owner && { owner }), task, ...(due && { due }) });
});

test('reads tasks from on-device AI as they were meant', () => {
  const tasks = [
    { what: 'Ring Birchwood', owner: 'Tom Okafor', due: 'no date given' },
    { what: 'Budget Review', owner: 'Anneke van der Meer & Tom', due: '2026-03-06' },
    { what: 'Contact HR', owner: 'Unassigned', due: '2026-03-06' },
    { what: 'Slides', owner: 'Tom Okafor', due: 'no date given' },
    { what: 'Slides: last check', owner: 'Tom & Omar Haddad', due: 'no date given' },
  ];
  expect(tasks.map((task) => readActionItem(writeActionItem(task)))).toEqual([
    { owner: 'Tom Okafor', task: 'Ring Birchwood' },
    { owner: 'Anneke van der Meer & Tom', task: 'Budget Review', due: '2026-03-06' },
    { task: 'Contact HR', due: '2026-03-06' },
    { owner: 'Tom Okafor', task: 'Slides' },
    { owner: 'Tom & Omar Haddad', task: 'Slides: last check' },
  ]);
});
