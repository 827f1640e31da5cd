import { withTimeout } from '../../core/time-limit';
import type { CalendarEvent, CalendarEvents } from '../calendar-event';
import type { Calendars } from '../calendars/calendars';

const READ_EVERY_MS = 60_000;
const TRY_AGAIN_MS = 15_000;
const WAIT_MS = 8_000;

type Outside = Pick<Calendars, 'listCalendarEvents' | 'connections'> & {
  /** Gets everything that the calendars return. */
  pass: (told: CalendarEvents) => void;
  now: () => number;
};

/**
 * Returns the events of the calendars for code that needs them every few seconds. They are read once a minute, and kept
 * while a calendar can't be reached.
 */
export function createKnownEvents({ listCalendarEvents, connections, pass, now }: Outside) {
  let known: CalendarEvent[] = [];
  let knownOf = '';
  let askedAt = 0;
  let waitMs = 0;
  let reading: Promise<void> | null = null;

  async function read(of: string) {
    askedAt = now();
    waitMs = TRY_AGAIN_MS;
    const told = await listCalendarEvents();
    if (connections() !== of) return;
    known = told.events;
    if (!told.failure) waitMs = READ_EVERY_MS;
    pass(told);
  }

  return async function knownEvents(): Promise<CalendarEvent[]> {
    if (connections() !== knownOf) {
      knownOf = connections();
      known = [];
      waitMs = 0;
    }
    // If the clock was set back, this must not wait for hours.
    if (Math.abs(now() - askedAt) >= waitMs) {
      reading ??= read(knownOf)
        .catch(() => {})
        .finally(() => {
          reading = null;
        });
      await withTimeout(reading, WAIT_MS);
    }
    return connections() === knownOf ? known : [];
  };
}
