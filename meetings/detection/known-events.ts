import { withTimeout } from '../../core/time-limit';
import type { CalendarEvent, CalendarEvents } from '../calendar-event';
import type { Calendars } from '../calendars/calendars';

const READ_EVERY_MS = 60_000;
const TRY_AGAIN_MS = 15_000;
const WAIT_MS = 8_000;

type Outside = Pick<Calendars, 'listCalendarEvents' | 'connections'> & {
  /** Gets all that the calendars tell. */
  pass: (told: CalendarEvents) => void;
  now: () => number;
};

/**
 * The events of the calendars for somebody who looks every few seconds: what they told last counts for a minute, and for
 * as long as they can't be reached.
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
    // A clock that was set back must not stop us for hours.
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
