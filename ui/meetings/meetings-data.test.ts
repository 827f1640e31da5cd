import { expect, test } from 'vitest';
import type { MurriBridge } from '../../app/operations';
import type { CalendarEvents } from '../../meetings/calendar-event';
import { createKnownMeetings } from './meetings-data';

test('ignores lists and calendar events that arrive after newer ones', async () => {
  const late: Record<string, (answer: unknown) => void> = {};
  const asked = (what: string) => () => new Promise((answer) => Object.assign(late, { [what]: answer }));
  const murri = {
    calendarStatus: async () => ({ google: { connected: true }, outlook: { connected: false } }),
    getSettings: async () => ({ meetingAutoRecord: 'off' }),
    listMeetings: asked('list'),
    listUpcomingMeetings: asked('calendar'),
  };
  const meetings = createKnownMeetings(() => murri as unknown as MurriBridge);
  const calendar = (id: string) => ({ events: [{ id }], failure: '' }) as unknown as CalendarEvents;
  const known = () => [meetings.now().data?.past, meetings.now().data?.events.map(({ id }) => id)];

  void meetings.load();
  const { list: firstList, calendar: firstCalendar } = { ...late };
  const second = meetings.load();
  late.list?.(['new']);
  await second;
  expect(known()).toEqual([['new'], []]);
  meetings.calendarsTold(calendar('news'));
  for (const answer of [firstCalendar, late.calendar]) answer?.(calendar('late'));
  firstList?.(['old']);
  await new Promise(setImmediate);
  expect(known()).toEqual([['new'], ['news']]);
});
