/** Events as described in "Events: list" and "Events: get" of Google's Calendar API reference. */

import { type CalendarAccount, eventsWithin, isDay, type StoredEvent } from './calendar-accounts';
import { type Answer, type Call, Refusal } from './http';

const refuse = (code: number, message: string): never => {
  throw new Refusal(code, message, { error: { code, message } });
};

/** Google only accepts times with their offset. */
const HAS_OFFSET = /T.*(?:Z|[+-]\d\d:\d\d)$/;

export function listGoogleEvents(account: CalendarAccount, { url: { searchParams: asked } }: Call): Answer {
  const [from, to] = [asked.get('timeMin'), asked.get('timeMax')];
  if (![from, to].every((time) => time && HAS_OFFSET.test(time))) refuse(400, 'Bad Request');
  if (asked.get('orderBy') === 'startTime' && asked.get('singleEvents') !== 'true') {
    refuse(400, 'The requested ordering is not available for the particular query.');
  }
  const events = eventsWithin(account, from, to);
  const [first, count] = [Number(asked.get('pageToken') ?? 0), Number(asked.get('maxResults') ?? 250)];
  const more = first + count < events.length ? { nextPageToken: String(first + count) } : {};
  const items = events.slice(first, first + count).map((event) => asGoogleEvent(event, account, asked));
  return { json: { kind: 'calendar#events', items, ...more } };
}

export function getGoogleEvent(account: CalendarAccount, { params, url }: Call): Answer {
  const found = account.events.find(({ id }) => id === params.id);
  return found ? { json: asGoogleEvent(found, account, url.searchParams) } : refuse(404, 'Not Found');
}

/**
 * Returns an event in Google's format. The owner of the calendar is the organiser. Google only adds the name of a
 * person if it knows more than the address.
 */
function asGoogleEvent(event: StoredEvent, { email }: CalendarAccount, asked: URLSearchParams) {
  const { id, title, start, end, callUrl, attendees = [], madeBy, cancelled, ...texts } = event;
  const time = (value: string) => (isDay(value) ? { date: value } : { dateTime: value });
  // If there are more attendees than requested, only the user is listed.
  const isTooMany = attendees.length > Number(asked.get('maxAttendees') ?? Number.POSITIVE_INFINITY);
  const named = isTooMany ? attendees.filter(({ self }) => self) : attendees;
  return {
    kind: 'calendar#event',
    id,
    status: cancelled ? 'cancelled' : 'confirmed',
    summary: title,
    ...texts,
    creator: madeBy ? { email: madeBy } : { email, self: true },
    organizer: { email, self: true },
    start: time(start),
    end: time(end),
    ...(callUrl && {
      hangoutLink: callUrl,
      conferenceData: {
        entryPoints: [
          { entryPointType: 'video', uri: callUrl },
          { entryPointType: 'phone', uri: 'tel:+44-20-7946-0000' },
        ],
      },
    }),
    ...(named.length > 0 && {
      attendees: named.map(({ name, isRoom, hasDeclined, ...one }) => ({
        ...one,
        ...(one.email === email && { organizer: true }),
        ...(name && { displayName: name }),
        ...(isRoom && { resource: true }),
        responseStatus: hasDeclined ? 'declined' : 'accepted',
      })),
    }),
    ...(isTooMany && { attendeesOmitted: true }),
  };
}
