import { expect, test } from 'vitest';
import { resolveActionDue, settleActionDue } from './action-due';
import { NO_DATE } from './resolve-relative-due';

const startedAt = new Date(2025, 11, 10, 9);
const report = { owner: 'Ops Lead', what: 'Share the budget report', due: '2025-12-10' };

test.each([
  ['the words of the task come first', { ...report, raw: 'by Monday' }, 'Ops will share it by Friday.', '2025-12-15'],
  ['the sentence about it', report, 'See you on Monday. Ops will share the budget report by Friday.', '2025-12-12'],
  ['two sentences on', report, 'Ops mentioned the report. It is long. It is due Friday.', '2025-12-12'],
  ['nobody’s task needs one word', { ...report, owner: 'Unassigned' }, 'The budget by Friday.', '2025-12-12'],
  ['another person’s date is not his', report, 'Dana leaves on Friday.', NO_DATE],
  [
    'the model is believed last',
    { ...report, due: '2026-01-07' },
    'Ops will share it after the new year.',
    '2026-01-07',
  ],
  ['and not where nobody has named a time', { ...report, due: '2026-02-28' }, 'Ops will share the report.', NO_DATE],
])('when an action is due: %s', (_, action, transcript, due) => {
  expect(resolveActionDue(action, { startedAt, transcript })).toBe(due);
});

test('a date that was read once is not exchanged for another one near the name', () => {
  const meta = { startedAt, transcript: 'Dana: I will send the deck by Friday. I will book the room by Monday.' };
  const action = { owner: 'Dana', what: 'Book the room', due: 'Monday' };
  const due = resolveActionDue(action, meta);
  expect([due, settleActionDue({ ...action, due }, meta)]).toEqual(['2025-12-15', '2025-12-15']);
});
