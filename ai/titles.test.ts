import { expect, test, vi } from 'vitest';
import type { AvailableRunner } from '../summarise/runner/local-runner';
import { splitTitleLine } from './answered-notes';
import { fallbackTitle, polishTitle, suggestTitle } from './recording-title';
import { chooseTitle, resolveAutoTitle } from './title-policy';

test.each([
  ["[0:05] Host: Let's go through the Q3 budget. Then hiring.", "Let's go through the Q3 budget"],
  ['Participants: Host, Guest\n[0:00] [BLANK_AUDIO]\n>> Hello there!', 'Hello there'],
  ['[0:05] अनिल कुमार: We begin with the budget.', 'We begin with the budget'],
  ['Note to self: buy milk', 'Note to self buy milk'],
  [`${'好'.repeat(100)}.`, '好'.repeat(72)],
  [`This is ${'so '.repeat(20)}with your own settings`, `This is ${'so '.repeat(20)}with`],
  ['[0:00] [MUSIC]', null],
])('the opening words of %j are %j', (transcript, title) => expect(fallbackTitle(transcript)).toBe(title));

test.each([
  ['"Budget review."', 'Budget review'],
  ['`Meeting`', null],
  ['# 📝 Meeting notes: Roadmap', 'Roadmap'],
  ['Title: “Budget review”.', 'Budget review'],
  ['Weekly sync – Hiring', 'Weekly sync – Hiring'],
  ['Here is a title:\n\n**Hartley Pilot: CI/CD**', 'Hartley Pilot – CI-CD'],
  ['Titel: „Umzug nach Leeds“', 'Umzug nach Leeds'],
  ['Sure! {"title":"The \\"new\\" budget","tags":[', 'The new budget'],
  ['{"titlePlans of the team"}', null],
])('reads the answer %j as the title %j', (answer, title) => expect(polishTitle(answer)).toBe(title));

const transcript = 'Dana: Good morning all. We begin.';
test.each([
  [{ current: 'Weekly planning' }, 'Weekly planning'],
  [{ current: 'Zoom meeting' }, 'Hiring plan'],
  [{ current: 'Good  morning all' }, 'Hiring plan'],
  [{ current: 'Good morning all', meta: { titleEdited: true } }, 'Good morning all'],
  [{ current: 'Old idea', meta: { autoTitle: 'Old idea' } }, 'Hiring plan'],
  [{ current: 'Standup – 3 May' }, 'Standup – 3 May'],
  [{ current: 'Notes', meta: { ofRecording: true } }, 'Notes'],
  [{ current: 'Recording', meta: { ofRecording: true } }, 'Hiring plan'],
  [{ current: 'Omar', meta: { attendees: [{ displayName: 'Omar' }] } }, 'Hiring plan'],
  [{ current: 'Zoom meeting', generated: 'Notes' }, 'Zoom meeting'],
  [{ current: 'Zoom meeting', generated: '{"titlePlans of the team"}' }, 'Zoom meeting'],
  [{ current: 'Standup', meta: { fromCalendar: true } }, 'Standup'],
  [{ current: 'Call: supplier', meta: { fromCalendar: true } }, 'Call: supplier'],
  [{ current: 'Omar', meta: { fromCalendar: true, attendees: ['Omar'] } }, 'Omar'],
  [{ current: 'Untitled meeting', meta: { fromCalendar: true } }, 'Hiring plan'],
  [{ current: 'Old idea', meta: { fromCalendar: true, autoTitle: 'Old idea' } }, 'Hiring plan'],
])('of %j the title becomes "%s"', (given, title) => {
  expect(chooseTitle({ generated: 'Title: Hiring plan.', transcript, ...given }).title).toBe(title);
});

test("doesn't count a title as changed if AI only repeats it", () => {
  const current = 'Weekly: hiring | Microsoft Teams';
  expect(chooseTitle({ current, generated: current, transcript, meta: { autoTitle: current } }).changed).toBe(false);
});

test('replaces the title of a finished meeting if it says nothing; a typed one only if it is "Meeting"', () => {
  const ofWindow = { current: 'Standup – 3 May', generated: null, meta: { autoTitle: 'Standup – 3 May' } };
  expect(resolveAutoTitle({ ...ofWindow, transcript }).title).toBe('Good morning all');
  expect(resolveAutoTitle({ ...ofWindow, transcript, meta: { titleEdited: true } }).changed).toBe(false);
  const meeting = { current: 'Meeting', generated: null, meta: { titleEdited: true } };
  expect(resolveAutoTitle({ ...meeting, transcript })).toEqual({ title: 'Good morning all', changed: true });
  expect(resolveAutoTitle({ ...meeting, transcript: '' })).toEqual({ title: 'Meeting', changed: false });
});

test.each([
  ['**Title**: Roadmap review\n\n## Summary', 'Roadmap review', '## Summary'],
  ['title: Roadmap\r\n\r\n## Summary', 'Roadmap', '## Summary'],
  ['Here are the notes of your meeting:\n\n# Roadmap\n\n## Summary', 'Roadmap', '## Summary'],
  ['## Roadmap\n\n## Summary', 'Roadmap', '## Summary'],
  ['Here you are:\n\n**Roadmap**\n\n## Summary', 'Roadmap', '## Summary'],
  ['## Summary\n\n## Decisions', null, '## Summary\n\n## Decisions'],
  ['**Roadmap**\n\n# Costs\n\n## Summary', null, '**Roadmap**\n\n# Costs\n\n## Summary'],
  ['Title: Roadmap', null, 'Title: Roadmap'],
  ['Titles were discussed\n', null, 'Titles were discussed\n'],
])('the answer %j begins with the title %j', (text, title, body) => {
  expect(splitTitleLine(text)).toEqual({ title, body });
});

test('the model gets as much of a long transcript as it can read', async () => {
  const run = Object.assign(
    vi.fn(async () => 'Sure! {"title":"Budget review"}'),
    { info: { contextTokens: 500 }, countTokens: async (text: string) => text.length },
  );
  const usage = { record: vi.fn() };
  const sources = { tavlo: null, getRunner: async () => ({ run }) as unknown as AvailableRunner, usage };
  expect(await suggestTitle({ transcript: 'The budget. '.repeat(1000) }, sources)).toBe('Budget review');
  const [[, asked]] = run.mock.calls[0] as unknown as [[unknown, { content: string }]];
  expect(asked.content.length).toBeLessThan(500 - 80);
  expect(asked.content.length).toBeGreaterThan(200);
});
