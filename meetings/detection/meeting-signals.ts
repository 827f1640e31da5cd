/** What speaks for a meeting right now: an event of the calendar, the window of a call, or both together. */

import type { CalendarEvent } from '../calendar-event';
import { isVideoJoin } from '../calendars/join-links';
import { type CallService, MEET_CODE, readAddress } from '../outside-services';
import { type ListedWindow, matchMeetingWindow, type WindowMatch } from './call-windows';

export type MeetingSignal = {
  key: string;
  /** The call window's own key; only calendar events without a window have none. */
  windowKey?: string;
  source: 'calendar' | 'window' | 'both';
  title: string;
  joinUrl: string;
  joinKind: CallService | '';
  calendarProvider: string;
  calendarEventId: string;
  app: CallService | '';
  end: string;
  attendees: string[];
  /** The user's own name in the calendar event. */
  selfName?: string;
  /** Held in a room, as far as the calendar tells. */
  physical?: boolean;
  /** Takes whole days, like a holiday, or the user does not take part. Only a call makes a meeting of it. */
  needsCall?: boolean;
};

/** A meeting that the user doesn't want to be asked about. It says as much of the meeting as was known then. */
export type Suppression = {
  /** Milliseconds since the epoch; null is for good. */
  until: number | null;
  app: string;
  calendarKey: string;
  meetCode: string;
  joinUrl: string;
  windowKey: string;
  key: string;
};

const MEET_NAMED = new RegExp(String.raw`\b${MEET_CODE}\b`, 'i');

const LEAD_MS = 2 * 60_000;
const BARE_DATE = /^\d{4}-\d\d-\d\d$/;

/** Whole days begin and end at midnight where the user is. */
export const timeOf = (value: string) => Date.parse(BARE_DATE.test(value) ? `${value}T00:00` : value);

export function activeCalendarMeetings(events: CalendarEvent[], now: number): CalendarEvent[] {
  return events.filter(({ start, end }) => {
    const [from, to] = [timeOf(start), timeOf(end)];
    return to > from && now >= from - LEAD_MS && now <= to;
  });
}

const calendarKeyOf = (provider: string, id: string) => (provider && id ? `cal:${provider}:${id}` : '');
const windowKeyOf = ({ app, title }: WindowMatch) => `app:${app}:${title.toLowerCase()}`;

function fromCalendar(event: CalendarEvent): MeetingSignal {
  const { id, provider, title, joinUrl, joinKind, end, attendees, selfName, absent = false } = event;
  const physical = !isVideoJoin(joinKind, joinUrl);
  return {
    key: calendarKeyOf(provider, id) || 'adhoc:meeting',
    source: 'calendar',
    title: title || 'Meeting',
    joinUrl,
    joinKind,
    calendarProvider: provider,
    calendarEventId: id,
    app: joinKind,
    end,
    attendees,
    selfName: selfName ?? '',
    physical,
    needsCall: absent || (physical && BARE_DATE.test(end)),
  };
}

function fromWindow(match: WindowMatch): MeetingSignal {
  const { app, title, joinUrl } = match;
  const key = windowKeyOf(match);
  return {
    key,
    windowKey: key,
    source: 'window',
    title,
    joinUrl,
    joinKind: app,
    calendarProvider: '',
    calendarEventId: '',
    app,
    end: '',
    attendees: app === 'whatsapp' ? whatsAppAttendees(title) : [],
  };
}

function whatsAppAttendees(title: string): string[] {
  if (/^whatsapp call$/i.test(title.trim())) return [];
  const names = title.split(/\s*[,;&]\s*|\s+and\s+/i).map((name) => name.trim());
  return names.filter((name) => name && !/^(?:whatsapp|(?:voice|video) call)$/i.test(name));
}

function callIn(window: ListedWindow): WindowMatch | null {
  const match = matchMeetingWindow(window);
  // The listing has put the caller's name in the place of the title, which need not look like a call any more.
  if (match || window.app !== 'whatsapp' || !window.name) return match;
  return { app: 'whatsapp', title: window.name.trim(), joinUrl: window.url ?? '' };
}

/** The meetings to ask about, the best known first. A call window that fits a calendar event belongs to it. */
export function buildSignals(events: CalendarEvent[], windows: ListedWindow[], now: number): MeetingSignal[] {
  const calls = windows.map(callIn).filter((match) => match !== null);
  const planned = activeCalendarMeetings(events, now)
    .map(fromCalendar)
    .map((signal): MeetingSignal => {
      const { joinKind, needsCall } = signal;
      const at = calls.findIndex(({ app }) => (joinKind ? app === joinKind : !needsCall));
      const [mate] = at < 0 ? [] : calls.splice(at, 1);
      if (!mate) return signal;
      const joinUrl = signal.joinUrl || mate.joinUrl;
      return { ...signal, source: 'both', physical: false, app: mate.app, joinUrl, windowKey: windowKeyOf(mate) };
    });
  return [...planned, ...calls.map(fromWindow)];
}

/** The link without what differs from one invitation to the next. */
function canonicalJoinUrl(value: string): string {
  const address = readAddress(value);
  return (address ? `${address.host}${address.pathname}`.replace(/\/+$/, '') : value.trim()).toLowerCase();
}

export function suppressionFrom(signal: MeetingSignal, until: number | null): Suppression {
  const { key, source, title, joinUrl, joinKind, app, calendarProvider, calendarEventId } = signal;
  const texts = [joinUrl, title, signal.windowKey].join(' ');
  return {
    until,
    app: app || joinKind,
    calendarKey: calendarKeyOf(calendarProvider, calendarEventId),
    meetCode: (MEET_NAMED.exec(texts)?.[0] ?? '').toLowerCase(),
    joinUrl: canonicalJoinUrl(joinUrl),
    windowKey: signal.windowKey || (source === 'window' ? key : ''),
    key,
  };
}

/**
 * Whether the signal is about the meeting that was put aside. Nothing but the program is known of many call windows, so
 * a record of one covers every call in that program.
 */
export function sameMeeting(signal: MeetingSignal, record: Suppression): boolean {
  const known = suppressionFrom(signal, null);
  // Two events of one calendar are two meetings, also behind the same link. In two calendars they can be one.
  const calendarOf = ({ calendarKey }: Suppression) => calendarKey.split(':')[1];
  if (calendarOf(known) && calendarOf(known) === calendarOf(record)) return known.calendarKey === record.calendarKey;
  const names = (['calendarKey', 'meetCode', 'joinUrl'] as const).filter((name) => known[name] && record[name]);
  if (names.length > 0) return names.some((name) => known[name] === record[name]);
  if (known.key === record.key || (known.windowKey && known.windowKey === record.windowKey)) return true;
  return known.app !== '' && known.app === record.app;
}
