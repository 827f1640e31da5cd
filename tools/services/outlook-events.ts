/** Events as described in "List calendarView" and "event resource type" of Microsoft Graph's documentation. */

import { type CalendarAccount, eventsWithin, isDay, type StoredEvent } from './calendar-accounts';
import { type Answer, type Call, Refusal } from './http';

const refuse = (code: string, message: string): never => {
  throw new Refusal(400, message, { error: { code, message } });
};

/**
 * Cuts the page out of the events first, then converts each event in full and lets selected drop
 * the fields that weren't requested.
 */
export function listOutlookEvents(account: CalendarAccount, { url, header }: Call): Answer {
  const asked = url.searchParams;
  const [from, to] = [asked.get('startDateTime'), asked.get('endDateTime')];
  if (!from || !to) {
    refuse('ErrorInvalidParameter', 'This request requires a time window specified by StartDateTime and EndDateTime.');
  }
  const events = eventsWithin(account, from, to);
  // With 25 events and no parameters, this gives events 0 to 9 and a link with $skip=10. At
  // $skip=20, 30 is not below 25, so the link is missing and the caller knows that it has reached
  // the end.
  const [first, count] = [Number(asked.get('$skip') ?? 0), Number(asked.get('$top') ?? 10)];
  // Built from the request's own address, so that the window, $top and $select carry over to the
  // next page. Only $skip is replaced.
  const next = new URL(`${url.pathname}${url.search}`, `http://${header('host')}`);
  next.searchParams.set('$skip', String(first + count));
  const more = first + count < events.length ? { '@odata.nextLink': next.href } : {};
  const isPlain = /outlook\.body-content-type="?text/i.test(header('prefer'));
  const value = events.slice(first, first + count).map((event) => selected(asOutlookEvent(event, isPlain), asked));
  return { json: { value, ...more } };
}

/** Returns only the requested fields, and the id. */
function selected({ id, ...event }: ReturnType<typeof asOutlookEvent>, asked: URLSearchParams) {
  // Without $select, the names are those of the event itself, so nothing is filtered out. The id
  // was separated from the event above, which is why the check has to exempt it.
  const names = asked.get('$select')?.split(',') ?? Object.keys(event);
  const unknown = names.find((name) => name !== 'id' && !(name in event));
  if (unknown) {
    refuse('RequestBroker--ParseUri', `Could not find a property named '${unknown}' on type 'microsoft.graph.event'.`);
  }
  const given = Object.fromEntries(Object.entries(event).filter(([name]) => names.includes(name)));
  // Undocumented: Microsoft only returns the address of a call if `isOnlineMeeting` is requested as well.
  if ('onlineMeeting' in given && !names.includes('isOnlineMeeting')) given.onlineMeeting = null;
  return { id, ...given };
}

/**
 * The order matters. Links first become their text followed by the address in angle brackets. The
 * second step removes the remaining tags, but has to spare brackets that begin with http: or
 * https:, or it would delete those addresses.
 */
const plainText = (markup: string) =>
  markup
    .replace(/<a href="([^"]*)"[^>]*>(.*?)<\/a>/g, '$2<$1>')
    .replace(/<(?!https?:)[^>]*>/g, '')
    .replaceAll('&amp;', '&');

/**
 * Converts a stored event to the full set of fields, from which selected chooses. Replacing the Z
 * of a time with 0000 turns three decimals into seven: 09:00:00.000Z becomes 09:00:00.0000000.
 */
function asOutlookEvent(event: StoredEvent, isPlain: boolean) {
  const { id, title, start, end, description = '', location = '', callUrl, attendees = [], cancelled } = event;
  // Microsoft always returns UTC, but the time itself doesn't say so.
  const time = (value: string) => ({ dateTime: new Date(value).toISOString().replace('Z', '0000'), timeZone: 'UTC' });
  // If somebody is in no address book, Microsoft uses the address as the name.
  const person = ({ name, email }: { name?: string; email: string }) => ({
    emailAddress: { name: name ?? email, address: email },
  });
  // The first attendee counts as the organizer. Without attendees, the value is undefined but the
  // key exists, so $select still accepts the name.
  return {
    id,
    subject: title,
    isCancelled: cancelled === true,
    isAllDay: isDay(start),
    start: time(start),
    end: time(end),
    location: { displayName: location },
    bodyPreview: plainText(description).slice(0, 255),
    body: isPlain
      ? { contentType: 'text', content: plainText(description) }
      : { contentType: 'html', content: `<html><body>${description}</body></html>` },
    isOnlineMeeting: Boolean(callUrl),
    onlineMeeting: callUrl ? { joinUrl: callUrl } : null,
    onlineMeetingUrl: null,
    organizer: attendees[0] && person(attendees[0]),
    attendees: attendees.map((one) => ({
      type: one.isRoom ? 'resource' : 'required',
      status: { response: one.hasDeclined ? 'declined' : 'accepted' },
      ...person(one),
    })),
    responseStatus: { response: 'accepted' },
    showAs: 'busy',
  };
}
