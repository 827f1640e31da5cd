/** An event of a connected calendar, as both sides see it. */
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
  /** The user has declined, or keeps the time free for something else. */
  absent?: boolean;
};

export type CalendarEvents = {
  events: CalendarEvent[];
  /** Why a calendar doesn't answer. What it told before counts meanwhile. */
  failure: string;
  /** Whose sign-in has ended, if anybody's has: the user has to connect them again. */
  ended?: CalendarEvent['provider'][];
};

type CalendarConnection = {
  /** Also with a sign-in that has ended. */
  connected: boolean;
  ended?: boolean;
  email: string;
  clientIdSet: boolean;
};
export type CalendarStatus = { google: CalendarConnection; outlook: CalendarConnection };
