import type { OAuthTokens } from '../../account/account-state';
import {
  askForTokens,
  askProvider,
  DEFAULT_BACKOFF_MS,
  type ProviderAnswer,
  providerRefusedError,
  refreshTokenForm,
  signInForCode,
  type TokenRequest,
} from '../../account/provider-access';
import { type UserError, userError } from '../../core/user-error';
import { fromGoogleEvent, selfNameFromGoogle } from '../attendee-names';
import type { CalendarEvent } from '../calendar-event';
import { googleHosts } from '../outside-services';
import type { GoogleClient } from './google-client';
import { extractJoinUrl } from './join-links';
import { type CalendarProvider, type EventWindow, readEvents, readPages } from './provider';

const RETURN_PATH = '/google/callback';
const CALENDAR_SCOPE = 'https://www.googleapis.com/auth/calendar.events.owned.readonly';
const SCOPES = [CALENDAR_SCOPE, 'openid', 'email', 'profile'];
const EVENTS = '/calendar/v3/calendars/primary/events';

const NO_EVENTS = 'Could not load Google Calendar.';
const NO_EVENT = 'Could not load the Google Calendar event.';
const SETUP_INCOMPLETE =
  'Google Calendar could not connect because this sign-in setup is incomplete. Update Tavlo to the latest version and try again. If you set your own Google OAuth client in Settings, add its client secret there too.';

/** Google's sign-in page has a checkbox for the calendar, which isn't ticked by default. */
const notGranted = () =>
  userError(
    'CALENDAR_NOT_GRANTED',
    'Google did not let Tavlo see your calendar. Connect again, and tick the box that allows it.',
  );

type GoogleTime = { dateTime?: string; date?: string };
type GoogleEvent = Parameters<typeof fromGoogleEvent>[0] & {
  id?: string;
  status?: string;
  eventType?: string;
  summary?: string;
  location?: string;
  description?: string;
  hangoutLink?: string;
  start?: GoogleTime;
  end?: GoogleTime;
  conferenceData?: { entryPoints?: { entryPointType?: string; uri?: string }[] };
};
type Refused = { error: { message?: string; errors?: { domain?: string; reason?: string }[] } };

type Outside = {
  /** Called each time, because settings and workspace can bring another client. */
  client: () => GoogleClient;
  /** Returns the user's name in Tavlo. */
  ownName: () => Promise<string>;
  environment: Record<string, string | undefined>;
  /** The port to which the browser returns after the sign-in. */
  port: number;
};

/** The user's main calendar at Google. */
export function createGoogleCalendar({ client, ownName, environment, port }: Outside) {
  const hosts = () => googleHosts(environment);
  const redirect = `http://127.0.0.1:${port}${RETURN_PATH}`;

  async function tokensFor(grant: Record<string, string>, failed: string, needed?: TokenRequest['needed']) {
    const { clientId, clientSecret } = client();
    const asked = { client_id: clientId, ...grant };
    const hasSecret = clientSecret !== '' && asked.client_id === clientId;
    const form = { ...asked, ...(hasSecret && { client_secret: clientSecret }) };
    try {
      return await askForTokens({ address: `${hosts().tokens}/token`, form, failed, needed });
    } catch (error) {
      const { code, message } = error as UserError;
      const lacksSecret = /client_secret is missing/i.test(message) || (code === 'invalid_client' && !clientSecret);
      throw lacksSecret ? userError('SETUP_INCOMPLETE', SETUP_INCOMPLETE, error) : error;
    }
  }

  async function read<Answer>(token: string, path: string, values: Record<string, string>, failed: string) {
    const address = `${hosts().api}${path}?${new URLSearchParams(values)}`;
    return accepted(await askProvider<Answer & Refused>(address, { token }, failed), failed);
  }

  return {
    clientIdSet: () => client().clientId !== '',

    async connect() {
      const { clientId } = client();
      if (!clientId) throw userError('NO_CLIENT_ID', 'Add a Google OAuth client ID in Settings.');
      const needed = { scope: CALENDAR_SCOPE, otherwise: notGranted() };
      const { code, verifier } = await signInForCode({
        port,
        pathName: RETURN_PATH,
        mark: 'g',
        authorizeUrl: `${hosts().signIn}/o/oauth2/v2/auth`,
        values: {
          client_id: clientId,
          redirect_uri: redirect,
          response_type: 'code',
          scope: SCOPES.join(' '),
          access_type: 'offline',
          // Users who have disconnected one account may want to choose another.
          prompt: 'select_account consent',
        },
        needed,
        noCode: 'Google did not return an auth code.',
        mismatch: 'Google sign-in state mismatch.',
      });
      const grant = { code, code_verifier: verifier, redirect_uri: redirect, grant_type: 'authorization_code' };
      return tokensFor(grant, 'Google token exchange failed.', needed);
    },

    async refresh(held: OAuthTokens) {
      if (!held.refreshToken) throw userError('NEEDS_RECONNECTING', 'Google calendar needs reconnecting.');
      return tokensFor(refreshTokenForm(held), 'Google token refresh failed.');
    },

    async profile(token: string) {
      type Profile = { email: string; picture: string };
      const { email = '', picture = '' } = await read<Profile>(token, '/oauth2/v2/userinfo', {}, NO_EVENTS);
      return { email, avatar: picture.startsWith('https://') ? picture : '' };
    },

    async listEvents(token: string, { timeMin, timeMax }: EventWindow) {
      const values = {
        singleEvents: 'true',
        orderBy: 'startTime',
        maxResults: '80',
        timeMin,
        timeMax,
        maxAttendees: '100',
      };
      type Page = { items: GoogleEvent[]; nextPageToken: string };
      const { items, failure } = await readPages('', async (pageToken) => {
        const page = await read<Page>(token, EVENTS, { ...values, ...(pageToken && { pageToken }) }, NO_EVENTS);
        return { items: page.items, next: page.nextPageToken || undefined };
      });
      const self = await ownName();
      return { events: readEvents(items, (event) => unlessCancelled(event, self)), failure };
    },

    /** Returns null if the event was cancelled. */
    async getEvent(token: string, id: string): Promise<CalendarEvent | null> {
      const path = `${EVENTS}/${encodeURIComponent(id)}`;
      return unlessCancelled(await read<GoogleEvent>(token, path, { maxAttendees: '100' }, NO_EVENT), await ownName());
    },
  } satisfies CalendarProvider & Record<string, unknown>;
}

function accepted<Answer>(response: ProviderAnswer<Answer & Refused>, failed: string) {
  const { ok, answer } = response;
  if (ok) return answer as Partial<Answer>;
  const { message, errors = [] } = answer.error ?? {};
  if (errors.some(({ reason }) => reason === 'insufficientPermissions')) throw notGranted();
  // Google also answers 403 to too many requests.
  const restMs = response.restMs || (errors.some(({ domain }) => domain === 'usageLimits') ? DEFAULT_BACKOFF_MS : 0);
  throw providerRefusedError({ ...response, restMs }, message || failed);
}

const unlessCancelled = (event: GoogleEvent, ownName: string) =>
  event.status === 'cancelled' ? null : mapEvent(event, ownName);

/** Whether the user has declined, or the entry only says where the user is or what they do instead. */
const isAbsent = ({ eventType = '', attendees = [] }: GoogleEvent) =>
  ['focusTime', 'outOfOffice', 'workingLocation'].includes(eventType) ||
  attendees.some(({ self, responseStatus }) => self && responseStatus === 'declined');

function mapEvent(event: GoogleEvent, ownName: string): CalendarEvent {
  const { id = '', summary, location = '', description = '', hangoutLink, start, end, conferenceData } = event;
  const entries = conferenceData?.entryPoints ?? [];
  // Besides the video call, there can be a phone number and a page about the call.
  const video = entries.some(({ entryPointType }) => entryPointType)
    ? entries.filter(({ entryPointType }) => entryPointType === 'video')
    : entries;
  const link = extractJoinUrl({
    location,
    // Descriptions are HTML, so the links in them are escaped.
    description: description.replaceAll('&amp;', '&'),
    hangoutLink,
    urls: video.map(({ uri = '' }) => uri),
  });
  return {
    id,
    provider: 'google',
    title: summary || 'Untitled meeting',
    start: start?.dateTime || start?.date || '',
    end: end?.dateTime || end?.date || '',
    joinUrl: link.url,
    joinKind: link.kind,
    location,
    attendees: fromGoogleEvent(event, ownName),
    selfName: selfNameFromGoogle(event, ownName),
    absent: isAbsent(event),
  };
}
