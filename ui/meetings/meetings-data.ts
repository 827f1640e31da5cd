import type { AccountView } from '../../account/account-status';
import type { PublicSettings } from '../../core/settings-values';
import type { ListedMeeting } from '../../library/meeting-view';
import type { CalendarEvent, CalendarEvents } from '../../meetings/calendar-event';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';

type AutoRecordMode = PublicSettings['meetingAutoRecord'];

export type MeetingsPageData = {
  past: ListedMeeting[];
  events: CalendarEvent[];
  /** Whether the calendars have told these. Until they do, and when they fail, the events are those known before. */
  eventsRead: boolean;
  calendarError: string;
  /** Whose sign-in has ended. */
  endedCalendars: CalendarEvent['provider'][];
  hasCalendar: boolean;
  account: AccountView;
  autoRecord: AutoRecordMode;
};

export function autoRecordMode({ meetingAutoRecord: mode }: Partial<PublicSettings>): AutoRecordMode {
  return mode === 'audio' || mode === 'video' ? mode : 'off';
}

const fromCalendars = ({ events, failure, ended = [] }: CalendarEvents) => ({
  events,
  eventsRead: !failure && ended.length === 0,
  calendarError: failure,
  endedCalendars: ended,
});

/** The meetings show as soon as they are known. A calendar can take long, or not be reached at all. */
async function readMeetingsData(known: MeetingsPageData | null, show: Show): Promise<MeetingsPageData> {
  const murri = bridge();
  const before = {
    events: known?.events ?? [],
    eventsRead: false,
    calendarError: known?.calendarError ?? '',
    endedCalendars: known?.endedCalendars ?? [],
  };
  const calendars = murri
    .listUpcomingMeetings()
    .then(fromCalendars, (failure) => ({ ...before, calendarError: errorMessageOr(failure, '') }));
  const [{ google, outlook }, past, settings, account] = await Promise.all([
    murri.calendarStatus(),
    murri.listMeetings(),
    murri.getSettings(),
    murri.accountStatus(),
  ]);
  const hasCalendar = google.connected || outlook.connected;
  const page = { past, hasCalendar, account, autoRecord: autoRecordMode(settings) };
  if (!hasCalendar) return { ...page, ...fromCalendars({ events: [], failure: '' }) };
  show({ ...page, ...before });
  return { ...page, ...(await calendars) };
}

type Show = (part: MeetingsPageData) => void;

/** Keeps the last data for as long as the window lives; an older load never replaces a newer one. */
export function createMeetingsLoader(read: (known: MeetingsPageData | null, show: Show) => Promise<MeetingsPageData>) {
  let cached: MeetingsPageData | null = null;
  let loading: Promise<MeetingsPageData> | null = null;
  let generation = 0;

  const start = async (own: number, onPart: Show) => {
    const show = (part: MeetingsPageData) => {
      if (own !== generation) return;
      cached = part;
      onPart(part);
    };
    try {
      const data = await read(cached, show);
      if (own !== generation) return cached ?? data;
      cached = data;
      return data;
    } finally {
      if (own === generation) loading = null;
    }
  };

  return {
    cached: () => cached,
    /** With `force` it reads anew in any case. What is known before the calendars have answered is shown. */
    load(force = false, show: Show = () => {}): Promise<MeetingsPageData> {
      if (!force && loading) return loading;
      if (!force && cached) return Promise.resolve(cached);
      generation += 1;
      loading = start(generation, show);
      return loading;
    },
    /** What the calendars have told without being asked from here. */
    learn(told: CalendarEvents) {
      if (cached?.hasCalendar) cached = { ...cached, ...fromCalendars(told) };
      return cached;
    },
    /** Another user has come. */
    forget() {
      cached = null;
      loading = null;
      generation += 1;
    },
  };
}

const loader = createMeetingsLoader(readMeetingsData);

export const loadMeetingsData = loader.load;
export const getCachedMeetingsData = loader.cached;
export const learnCalendarEvents = loader.learn;
export const forgetMeetingsData = loader.forget;
