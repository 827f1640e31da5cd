/** An event of a connected calendar, as the main process and the windows use it. */
export type CalendarEvent = {
  id: string;
  provider: 'google' | 'outlook';
  title: string;
  /** An ISO-8601 time, or a bare date for events that take whole days. */
  start: string;
  end: string;
  joinUrl: string;
  joinKind: 'zoom' | 'teams' | 'meet' | 'webex' | '';
  location: string;
  attendees: string[];
  /** The user's own name in the event; Google only. */
  selfName?: string;
  /** Whether the user has declined, or has reserved the time for something else. */
  absent?: boolean;
};

export type CalendarEvents = {
  events: CalendarEvent[];
  /** Why a calendar doesn't answer. `events` then has what it returned before. */
  failure: string;
  /** The calendars whose sign-in has ended. The user has to connect them again. */
  ended?: CalendarEvent['provider'][];
};

type CalendarConnection = {
  /** Also true if the sign-in has ended. */
  connected: boolean;
  ended?: boolean;
  email: string;
  clientIdSet: boolean;
};
export type CalendarStatus = { google: CalendarConnection; outlook: CalendarConnection };
