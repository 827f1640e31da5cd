import { expect, test } from 'vitest';
import type { MeetingView } from '../../library/meeting-view';
import type { CalendarEvent } from '../../meetings/calendar-event';
import { type AgendaItem, groupMeetingsByDay, peopleOf } from './agenda-days';

const now = new Date('2026-03-10T11:30:00').getTime();
const event = (id: string, start: string, end = start) => ({ id, start, end }) as CalendarEvent;
const meeting = (id: string, started_at: string, calendar_event_id = '') =>
  ({ id, started_at, calendar_event_id }) as MeetingView;
const untouched = { mime_type: 'murri/meeting-notes', has_notes: false, tags: [] as string[] };
const nameOf = (item: AgendaItem) =>
  item.kind === 'recording' ? item.meeting.id : item.event.id + (item.recording ? `+${item.recording.id}` : '');

test('starts with the next events of today, and ends with the oldest meetings', () => {
  const days = groupMeetingsByDay(
    [
      event('live', '2026-03-10T11:00:00', '2026-03-10T12:00:00'),
      event('at two', '2026-03-10T14:00:00', '2026-03-10T15:00:00'),
      event('at four', '2026-03-10T16:00:00', '2026-03-10T17:00:00'),
      event('too far', '2026-03-16T09:00:00'),
      event('last day', '2026-03-15'),
      event('yesterday', '2026-03-09T09:00:00', '2026-03-09T10:00:00'),
      event('no time', ''),
    ],
    [
      meeting('early', '2026-03-10T09:00:00'),
      meeting('first take', '2026-03-09T09:01:00', 'yesterday'),
      meeting('second take', '2026-03-09T09:20:00', ' yesterday '),
      meeting('long ago', '2026-02-28T09:00:00'),
      { ...meeting('only looked at', '2026-03-15', 'last day'), ...untouched },
      { ...meeting('notes at home', '2026-03-09T09:00:30', 'yesterday'), ...untouched, has_notes: true },
    ],
    now,
  );
  expect(days.map(({ key, items }) => [key, ...items.map(nameOf)])).toEqual([
    ['2026-03-10', 'at four', 'at two', 'live', 'early'],
    ['2026-03-15', 'last day'],
    ['2026-03-09', 'yesterday+second take', 'notes at home', 'first take'],
    ['2026-02-28', 'long ago'],
  ]);
});

test('lists a recording under the day on which it was made, even if its event is moved', () => {
  const made = meeting('made today', '2026-03-10T09:00:00', 'event');
  const shown = (start: string, stored: MeetingView[]) =>
    groupMeetingsByDay([event('event', start)], stored, now).map(({ key, items }) => [key, ...items.map(nameOf)]);
  expect(shown('2026-03-10T09:00:00', [made])).toEqual([['2026-03-10', 'event+made today']]);
  expect(shown('2026-03-12T09:00:00', [made])).toEqual([
    ['2026-03-10', 'made today'],
    ['2026-03-12', 'event'],
  ]);
  expect(shown('2026-03-16T09:00:00', [made])).toEqual([['2026-03-10', 'made today']]);
  const notes = { ...made, ...untouched, has_notes: true };
  expect(shown('2026-03-12T09:00:00', [notes])).toEqual([['2026-03-12', 'event+made today']]);
  expect(shown('2026-03-16T09:00:00', [notes])).toEqual([['2026-03-10', 'made today']]);
  // The computer's clock was wrong.
  expect(shown('', [meeting('later', '2031-01-01T09:00:00')])).toEqual([['2031-01-01', 'later']]);
  expect(shown('', [{ ...made, started_at: 'never', created_at: '' }])).toEqual([['2026-03-10', 'made today']]);
});

test('moves notes with their event if its whole series is moved, and keeps them if only the event is cancelled', () => {
  const notes = { ...untouched, has_notes: true };
  const planned = { ...meeting('mine', '2026-03-12T09:00:00Z', 'weekly_20260312T090000Z'), ...notes };
  const shown = (...events: CalendarEvent[]) =>
    groupMeetingsByDay(events, [planned], now).flatMap(({ items }) => items.map(nameOf));
  const [before, after] = ['weekly_20260306T140000Z', 'weekly_R20260313T140000_20260313T140000Z'];
  expect(shown(event(before, '2026-03-06T14:00:00Z'), event(after, '2026-03-13T14:00:00Z'))).toEqual([
    `${after}+mine`,
    before,
  ]);
  expect(shown(event('weekly_20260305T090000Z', '2026-03-05T09:00:00Z'))).toEqual(['mine', 'weekly_20260305T090000Z']);
  expect(shown(event('other_20260312T100000Z', '2026-03-12T10:00:00Z'))).toEqual(['mine', 'other_20260312T100000Z']);
});

test('lists an event of several days under today, with the recording that was made of it today', () => {
  const days = groupMeetingsByDay(
    [event('fair', '2026-03-09', '2026-03-12')],
    [meeting('first', '2026-03-09T10:00:00', 'fair'), meeting('second', '2026-03-10T10:00:00', 'fair')],
    now,
  );
  expect(days.map(({ key, items }) => [key, ...items.map(nameOf)])).toEqual([
    ['2026-03-10', 'fair+second'],
    ['2026-03-09', 'first'],
  ]);
});

test.each([
  ['joined before midnight', '23:58:00', '2026-03-10T00:00:00', '2026-03-10T01:00:00'],
  ['still going on after midnight', '23:31:00', '2026-03-09T23:30:00', '2026-03-10T12:00:00'],
])('lists a meeting once if it was %s', (_when, from, start, end) => {
  const recorded = { ...meeting('night', `2026-03-09T${from}`, 'call'), ended_at: '2026-03-10T00:40:00' };
  const shown = (...events: CalendarEvent[]) =>
    groupMeetingsByDay(events, [recorded], now).map(({ key, items }) => [key, ...items.map(nameOf)]);
  expect(shown(event('call', start, end))).toEqual([['2026-03-10', 'call+night']]);
  // The event was moved since.
  expect(shown(event('call', '2026-03-11T00:00:00', '2026-03-11T01:00:00'))).toEqual([
    ['2026-03-11', 'call'],
    ['2026-03-09', 'night'],
  ]);
});

test('keeps a name that was corrected in a recorded meeting, although the calendar still has the old one', () => {
  const planned = { ...event('weekly', ''), attendees: ['Dlevi', 'Bo Berg'] };
  const recorded = { ...meeting('made today', ''), attendees: ['Ann Lee', 'Dana Levi'] };
  expect(peopleOf(planned, recorded)).toEqual(recorded.attendees);
  expect(peopleOf(planned, { ...recorded, ...untouched })).toEqual(['Ann Lee', 'Dana Levi', 'Dlevi', 'Bo Berg']);
  expect(peopleOf(planned, null)).toEqual(planned.attendees);
});
