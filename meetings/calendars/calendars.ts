import { TOKEN_FILES } from '../../account/account-home';
import type { AccountTokens, OAuthTokens } from '../../account/account-state';
import { cancelListen } from '../../account/oauth-loopback';
import { accessRevoked, isFresh, type ProviderError, requestWithAccessToken } from '../../account/provider-access';
import type { RequestHandlers } from '../../core/operation';
import type { Settings } from '../../core/settings-values';
import { told } from '../../core/told-failures';
import { userError } from '../../core/user-error';
import type { CalendarEvent, CalendarEvents, CalendarStatus } from '../calendar-event';
import type { meetingsOperations } from '../operations';
import { createGoogleCalendar } from './google-calendar';
import { resolveGoogleCalendarClient } from './google-client';
import { createOutlookCalendar } from './outlook-calendar';
import type { CalendarProvider, EventWindow } from './provider';

const PROVIDERS = ['google', 'outlook'] as const;
type ProviderName = (typeof PROVIDERS)[number];

const KEPT = { google: 'googleTokens', outlook: 'outlookTokens' } as const;

/** The ports to which the browser returns after the sign-in. The providers know these addresses. */
const RETURN_PORTS = { google: 4346, outlook: 4347 };

const DAYS_BACK = 7;
const AHEAD_MS = 7 * 24 * 60 * 60_000;
/**
 * How long a sign-in that has ended isn't used. It can be valid again after that, because some companies refuse all
 * access from outside their network.
 */
const ENDED_REST_MS = 15 * 60_000;

const NO_EVENTS: CalendarEvents = { events: [], failure: '' };

const NO_ACCESS: OAuthTokens = { accessToken: '', refreshToken: '', expiresAt: 0, email: '' };

type Outside = {
  settings: () => Pick<Settings, 'googleClientId' | 'googleClientSecret' | 'outlookClientId'>;
  /** Read again from the account's folder whenever the account changes. */
  tokens: Pick<AccountTokens, 'googleTokens' | 'outlookTokens'>;
  /**
   * Returns a function that writes for the account in use now, even if another user has signed in when it is called.
   */
  secretWriter: () => (name: string, value: unknown) => unknown;
  boundAccountId: () => string;
  /** Returns the user's name; empty if nobody is signed in. */
  ownName: () => Promise<string>;
  /** Tells the account service what is connected. */
  publishAppConnections: () => void;
  /** Gives the profile the picture of the connected account, unless it has one. */
  rememberLinkedAvatar: (address: string) => unknown;
  environment?: Record<string, string | undefined>;
  /** Reads what was added to the environment's files while the program runs. */
  reloadEnvironment?: () => void;
  ports?: Record<ProviderName, number>;
  now?: () => number;
  log?: (text: string, error: unknown) => void;
};

export type Calendars = ReturnType<typeof createCalendars>;

/** The calendars that the user has connected: one at Google and one at Microsoft. */
export function createCalendars(outside: Outside) {
  const { settings, tokens, secretWriter, boundAccountId, publishAppConnections } = outside;
  const { environment = process.env, ports = RETURN_PORTS, now = Date.now, log = console.error } = outside;
  const google = createGoogleCalendar({
    client() {
      outside.reloadEnvironment?.();
      return resolveGoogleCalendarClient({
        settingsId: settings().googleClientId,
        settingsSecret: settings().googleClientSecret,
        envId: environment.GOOGLE_CLIENT_ID,
        envSecret: environment.GOOGLE_CLIENT_SECRET,
      });
    },
    ownName: outside.ownName,
    environment,
    port: ports.google,
  });
  const outlook = createOutlookCalendar({
    clientId: () => settings().outlookClientId,
    ownAddress: () => heldBy('outlook')?.email ?? '',
    ownName: outside.ownName,
    environment,
    port: ports.outlook,
  });
  const services: Record<ProviderName, CalendarProvider> = { google, outlook };
  /** How often each account has connected or disconnected each calendar. */
  const changes = new Map<string, number>();
  const refreshing = new Map<string, Promise<OAuthTokens>>();
  /** Calendars that must not be asked for a while, because asking would prolong the wait. */
  const resting: {
    [Name in ProviderName]?: { connection: string; since: number; restMs: number; failure: string; ended: boolean };
  } = {};
  const lastTold: { [Name in ProviderName]?: { connection: string; events: CalendarEvent[] } } = {};

  const heldBy = (provider: ProviderName) => tokens[KEPT[provider]];
  const isConnected = (provider: ProviderName) => heldBy(provider) !== null;
  const hasEnded = (provider: ProviderName) =>
    resting[provider]?.connection === connectionOf(provider) && resting[provider].ended;
  /**
   * Identifies a connection. It changes when the calendar is connected again, and with the account, so code that has
   * waited compares it before it writes.
   */
  const connectionOf = (provider: ProviderName, account = boundAccountId()) =>
    `${provider} ${account} ${changes.get(`${provider} ${account}`) ?? 0}`;

  function keep(provider: ProviderName, value: OAuthTokens | null) {
    const name = KEPT[provider];
    const file = TOKEN_FILES[name];
    // Written first: if the disk is full, this fails, and the previous connection stays.
    secretWriter()(file, value);
    const changed = `${provider} ${boundAccountId()}`;
    changes.set(changed, (changes.get(changed) ?? 0) + 1);
    tokens[name] = value;
    publishAppConnections();
  }

  /** Renews access. Requests at the same time share one renewal, because a refresh token may work only once. */
  function refresh(provider: ProviderName): Promise<OAuthTokens> {
    const connection = connectionOf(provider);
    const underWay = refreshing.get(connection);
    if (underWay) return underWay;
    const renewal = renew(provider, connection).finally(() => refreshing.delete(connection));
    refreshing.set(connection, renewal);
    return renewal;
  }

  async function renew(provider: ProviderName, connection: string) {
    const [account, store] = [boundAccountId(), secretWriter()];
    const before = heldBy(provider) ?? NO_ACCESS;
    const renewed = { ...(await services[provider].refresh(before)), email: before.email };
    if (connectionOf(provider, account) !== connection) return renewed;
    if (boundAccountId() === account) tokens[KEPT[provider]] = renewed;
    try {
      // Also stored if the account has changed meanwhile, because its old token no longer works.
      store(TOKEN_FILES[KEPT[provider]], renewed);
    } catch (error) {
      log('tavlo: calendar access', error);
    }
    return renewed;
  }

  function withAccess<Result>(provider: ProviderName, ask: (accessToken: string) => Promise<Result>) {
    const held = heldBy(provider);
    return requestWithAccessToken(held && isFresh(held, now()) ? held : null, () => refresh(provider), ask);
  }

  async function eventsOf(provider: ProviderName, window: EventWindow): Promise<CalendarEvents> {
    if (!isConnected(provider)) return NO_EVENTS;
    const connection = connectionOf(provider);
    const isSame = () => connectionOf(provider) === connection;
    const before = () => (lastTold[provider]?.connection === connection ? lastTold[provider].events : []);
    const rest = resting[provider];
    // If the clock was set back, this must not wait for hours.
    if (rest?.connection === connection && Math.abs(now() - rest.since) < rest.restMs) {
      return { events: before(), failure: rest.failure };
    }
    try {
      const { events, failure } = await withAccess(provider, (token) => services[provider].listEvents(token, window));
      if (!isSame()) return NO_EVENTS;
      delete resting[provider];
      // Without its last pages, the list may end before today, so the earlier events are added.
      const known = failure ? mergeEvents([...events, ...before()]) : events;
      lastTold[provider] = { connection, events: known };
      return { events: known, failure };
    } catch (error) {
      if (!isSame()) return NO_EVENTS;
      const ended = accessRevoked(error);
      const { message, restMs = 0 } = error as ProviderError;
      const failure = ended ? '' : message;
      resting[provider] = { connection, since: now(), restMs: ended ? ENDED_REST_MS : restMs, failure, ended };
      return { events: before(), failure };
    }
  }

  async function connect(provider: ProviderName) {
    const account = boundAccountId();
    const service = services[provider];
    const granted = await service.connect();
    const { email, avatar } = await service.profile(granted.accessToken).catch(() => ({ email: '', avatar: '' }));
    if (boundAccountId() !== account) throw userError(...told.signInCancelled);
    keep(provider, { ...granted, email });
    if (avatar) void outside.rememberLinkedAvatar(avatar);
    return { provider, email };
  }

  const known = (provider: string): ProviderName => {
    const found = PROVIDERS.find((name) => name === provider);
    if (!found) throw userError('UNKNOWN_CALENDAR', 'Unknown calendar provider.');
    return found;
  };
  const statusOf = (provider: ProviderName) => ({
    connected: isConnected(provider),
    ended: hasEnded(provider),
    email: heldBy(provider)?.email ?? '',
    clientIdSet: services[provider].clientIdSet(),
  });

  async function listCalendarEvents(): Promise<CalendarEvents> {
    const from = new Date(now());
    from.setHours(0, 0, 0, 0);
    from.setDate(from.getDate() - DAYS_BACK);
    const window = { timeMin: from.toISOString(), timeMax: new Date(now() + AHEAD_MS).toISOString() };
    const told = [await eventsOf('google', window), await eventsOf('outlook', window)];
    const failures = told.map(({ failure }) => failure).filter(Boolean);
    const ended = PROVIDERS.filter(hasEnded);
    return {
      events: mergeEvents(told.flatMap(({ events }) => events)),
      failure: failures.join(' '),
      ...(ended.length > 0 && { ended }),
    };
  }

  return {
    listCalendarEvents,
    /** Returns a text that changes whenever the known events may no longer be the user's. */
    connections: () => PROVIDERS.map((provider) => connectionOf(provider)).join(),

    /** Cancels the sign-ins that the previous account has begun in the browser. Called when the account changes. */
    async cancelSignIns() {
      await Promise.all(PROVIDERS.map((provider) => cancelListen(ports[provider])));
    },

    /** Returns who is in a meeting, and which of them is the user. Never fails. */
    async googleEventPeople(id: string): Promise<{ attendees: string[]; selfName: string }> {
      const event =
        id && isConnected('google')
          ? await withAccess('google', (token) => google.getEvent(token, id)).catch(() => null)
          : null;
      return { attendees: event?.attendees ?? [], selfName: event?.selfName ?? '' };
    },

    requests: {
      calendarStatus: (): CalendarStatus => ({ google: statusOf('google'), outlook: statusOf('outlook') }),
      calendarConnect: async (provider) => connect(known(provider)),
      calendarDisconnect(provider) {
        keep(known(provider), null);
        return true;
      },
      listUpcomingMeetings: listCalendarEvents,
    } satisfies RequestHandlers<typeof meetingsOperations>,
  };
}

/** Returns each event once, sorted by the text of its start. */
function mergeEvents(told: CalendarEvent[]): CalendarEvent[] {
  const events = new Map<string, CalendarEvent>();
  for (const event of told) {
    const key = `${event.provider} ${event.id}`;
    if (!events.has(key)) events.set(key, event);
  }
  return [...events.values()].sort((one, other) => one.start.localeCompare(other.start));
}
