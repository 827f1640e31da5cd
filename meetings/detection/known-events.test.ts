import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CalendarEvent } from '../calendar-event';
import { createKnownEvents } from './known-events';

const MINUTE = 60_000;
const eventsNamed = (...ids: string[]) => ({ events: ids.map((id) => ({ id }) as CalendarEvent), failure: '' });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function openCalendars() {
  const listCalendarEvents = vi.fn(async () => eventsNamed('stand-up'));
  const account = { connections: 'ann' };
  const pass = vi.fn();
  const look = createKnownEvents({ listCalendarEvents, connections: () => account.connections, pass, now: Date.now });
  const ids = async () => {
    const looking = look();
    await vi.advanceTimersByTimeAsync(8_000);
    return (await looking).map(({ id }) => id);
  };
  return { listCalendarEvents, account, pass, ids };
}

test("asks a calendar once a minute, and keeps its events while it doesn't answer, even over a night", async () => {
  const { listCalendarEvents, ids } = openCalendars();
  for (let look = 0; look < 7; look += 1) expect(await ids()).toEqual(['stand-up']);
  expect(listCalendarEvents).toHaveBeenCalledOnce();

  listCalendarEvents.mockImplementation(() => new Promise(() => {}));
  vi.setSystemTime(Date.now() + 9 * 60 * MINUTE);
  expect(await ids()).toEqual(['stand-up']);
  expect(await ids()).toEqual(['stand-up']);
  expect(listCalendarEvents).toHaveBeenCalledTimes(2);
});

test('asks again soon after a failure, even if the clock was set back', async () => {
  const { listCalendarEvents, ids } = openCalendars();
  listCalendarEvents.mockResolvedValueOnce({ ...eventsNamed('lunch'), failure: 'Could not load Google Calendar.' });
  expect(await ids()).toEqual(['lunch']);
  vi.setSystemTime(Date.now() - 24 * 60 * MINUTE);
  expect(await ids()).toEqual(['stand-up']);
});

test('neither returns nor passes on the events of another account', async () => {
  const { listCalendarEvents, account, pass, ids } = openCalendars();
  expect(await ids()).toEqual(['stand-up']);
  listCalendarEvents.mockImplementation(async () => {
    account.connections = 'cleo';
    return eventsNamed('of bob');
  });
  account.connections = 'bob';
  expect(await ids()).toEqual([]);
  expect(pass.mock.calls).toEqual([[eventsNamed('stand-up')]]);
});
