/** Accounts at Google and Microsoft, reduced to their calendars. */

export type CalendarHost = 'google' | 'microsoft';

export type StoredEvent = {
  id: string;
  title: string;
  /** Times in any time zone, or dates without a time. */
  start: string;
  end: string;
  description?: string;
  location?: string;
  /** The address of a call in the host's own service: Google Meet or Microsoft Teams. */
  callUrl?: string;
  attendees?: { name?: string; email: string; self?: boolean; isRoom?: boolean; hasDeclined?: boolean }[];
  /** Who has created the event, if that wasn't the organiser. */
  madeBy?: string;
  cancelled?: boolean;
};

export type Grant = { id: string; clientId: string; refreshToken: string; scopes: string[] };

export type CalendarAccount = {
  host: CalendarHost;
  email: string;
  name: string;
  events: StoredEvent[];
  /** Whether this is a work account whose company lets Microsoft decide what its people may consent to. */
  agreesToLittle?: boolean;
  /** The access that programs have to the account. The user can revoke it at any time. */
  grants: Grant[];
};

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

/** The events in a calendar that was just connected. One of the meetings is taking place now. */
export function sampleEvents(host: CalendarHost, self: string, now = Date.now()): StoredEvent[] {
  const from = (start: number, minutes: number) => ({
    start: new Date(now + start).toISOString(),
    end: new Date(now + start + minutes * MINUTE).toISOString(),
  });
  const day = (days: number) => new Date(now + days * DAY).toISOString().slice(0, 10);
  const people = [
    { email: self, self: true },
    { name: 'Noa Adler', email: 'noa.adler@northwind.example' },
    { email: 'omar.haddad@northwind.example' },
  ];
  const callUrl =
    host === 'google'
      ? 'https://meet.google.com/nwd-prvw-rvw'
      : 'https://teams.microsoft.com/l/meetup-join/northwind/0';
  return [
    { id: 'retrospective', title: 'Retrospective', ...from(-2 * DAY, 45), callUrl, attendees: people },
    { id: 'design-review', title: 'Design review', ...from(-5 * MINUTE, 40), callUrl, attendees: people },
    {
      id: 'planning',
      title: 'Quarterly planning',
      ...from(3 * 60 * MINUTE, 60),
      description: 'Dial in: <a href="https://northwind.zoom.us/j/8123456789?pwd=x&amp;from=mail">Zoom</a>.',
      attendees: people,
    },
    { id: 'lunch', title: 'Lunch with Noa', ...from(DAY, 60), location: 'Canteen', attendees: people.slice(0, 2) },
    { id: 'holiday', title: 'Spring holiday', start: day(3), end: day(4) },
  ];
}

/** Returns the events that overlap with this period, in order. */
export function eventsWithin({ events }: CalendarAccount, from: string | null, to: string | null): StoredEvent[] {
  const [first, last] = [Date.parse(from ?? ''), Date.parse(to ?? '')];
  return events
    .filter(({ start, end }) => Date.parse(end) > first && Date.parse(start) < last)
    .sort((one, other) => Date.parse(one.start) - Date.parse(other.start));
}

export const isDay = (time: string) => !time.includes('T');
