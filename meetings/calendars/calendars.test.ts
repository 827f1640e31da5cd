import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { AccountTokens } from '../../account/account-state';
import * as loopback from '../../account/oauth-loopback';
import { TAB_MARK } from '../../platform/loopback-pages';
import { approvingBrowser } from '../../tests/approving-browser';
import { freePort } from '../../tests/free-port';
import { environmentFor, type LocalServices, startLocalServices } from '../../tools/services';
import type { CalendarAccount, CalendarHost, StoredEvent } from '../../tools/services/calendar-accounts';
import { createCalendars } from './calendars';
import { resolveGoogleCalendarClient } from './google-client';

const HOUR = 60 * 60_000;

let folder: string;
let services: LocalServices;
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'calendars-'));
  const ports = { accountApi: 0, webConsole: 0, hostedAi: 0, hostedAuth: 0, modelHub: 0, calendarHosts: 0 };
  services = await startLocalServices({ folder, ports });
});
afterAll(async () => {
  await services?.close();
  rmSync(folder, { recursive: true, force: true });
});

function signInAs(...given: Parameters<typeof approvingBrowser>) {
  const browser = approvingBrowser(...given);
  loopback.configure({ openInBrowser: browser.open });
  return browser;
}

let tokens: Pick<AccountTokens, 'googleTokens' | 'outlookTokens'>;
let boundAccount: string;
const saved = vi.fn();
const published = vi.fn();

const clock = { passed: 0 };

/** As which the program asks at Microsoft; a workspace can bring another one. */
let outlookClientId: string | undefined;

async function openCalendars() {
  const environment = environmentFor(services);
  outlookClientId = environment.OUTLOOK_CLIENT_ID;
  return createCalendars({
    settings: () => ({
      googleClientId: '',
      googleClientSecret: '',
      outlookClientId: outlookClientId ?? '',
    }),
    environment,
    ports: { google: await freePort(), outlook: await freePort() },
    tokens,
    secretWriter() {
      const account = boundAccount;
      return (name, value) => saved(name, value, account);
    },
    boundAccountId: () => boundAccount,
    ownName: async () => 'Ann Lee',
    publishAppConnections: published,
    rememberLinkedAvatar: () => {},
    now: () => Date.now() + clock.passed,
  });
}

let people = 0;
async function connected(host: CalendarHost, events: StoredEvent[] = []) {
  people += 1;
  const account = services.addCalendarAccount({ host, email: `ann${people}@tavlo.test`, name: 'Ann', events });
  const calendars = await openCalendars();
  signInAs(account.email);
  await calendars.requests.calendarConnect(host === 'google' ? 'google' : 'outlook');
  return { account, calendars };
}

const inHours = (hours: number) => new Date(Date.now() + hours * HOUR).toISOString();
const event = (id: string, hours = 1): StoredEvent => ({
  id,
  title: id,
  start: inHours(hours),
  end: inHours(hours + 1),
});
const idsIn = async (calendars: Awaited<ReturnType<typeof openCalendars>>) =>
  (await calendars.listCalendarEvents()).events.map(({ id }) => id);
const takeBack = (account: CalendarAccount) => account.grants.splice(0);
type Mending = { account: CalendarAccount; grants: CalendarAccount['grants']; connect: () => Promise<unknown> };

beforeEach(() => {
  tokens = { googleTokens: null, outlookTokens: null };
  boundAccount = 'ann';
  clock.passed = 0;
  saved.mockReset();
  published.mockReset();
});

test('both calendars are one list, however many pages they have', async () => {
  const many = Array.from({ length: 170 }, (_, index) => event(`stand-up ${index}`, -100 + index));
  const { account } = await connected('google', [
    ...many,
    { ...event('cancelled'), cancelled: true },
    { id: 'day', title: '', start: inHours(24).slice(0, 10), end: inHours(48).slice(0, 10) },
  ]);
  const { calendars } = await connected('microsoft', [
    {
      ...event('review'),
      callUrl: 'https://teams.microsoft.com/l/meetup-join/x',
      description: 'or https://zoom.us/j/7',
    },
    { id: 'day', title: 'Holiday', start: inHours(24).slice(0, 10), end: inHours(48).slice(0, 10) },
  ]);
  const { events } = await calendars.listCalendarEvents();
  expect(events).toHaveLength(173);
  expect(events.find(({ id }) => id === 'review')).toMatchObject({ provider: 'outlook', joinKind: 'zoom' });
  expect(events.filter(({ id }) => id === 'day').map(({ title, start }) => [title, start.length])).toEqual([
    ['Untitled meeting', 10],
    ['Holiday', 10],
  ]);
  expect(calendars.requests.calendarStatus().google).toEqual({
    connected: true,
    email: account.email,
    clientIdSet: true,
    ended: false,
  });
  expect(await calendars.googleEventPeople('gone')).toEqual({ attendees: [], selfName: '' });
});

test('an invitation in Outlook tells its call and its people, however long it is', async () => {
  const zoom = 'https://northwind.zoom.us/j/8123456789?pwd=TkZ5dGx6';
  const teams = 'https://teams.microsoft.com/l/meetup-join/x';
  const dates = 'Mar 4, 2027 09:00 AM<br>'.repeat(20);
  const { calendars } = await connected('microsoft', [
    { ...event('series'), description: `${dates}<a href="${zoom}&amp;from=mail">Join</a>` },
    {
      ...event('review'),
      callUrl: teams,
      attendees: [
        { name: 'Noa Adler', email: 'noa@northwind.example' },
        { name: 'Lisbon', email: 'lisbon@northwind.example', isRoom: true },
      ],
    },
  ]);
  expect((await calendars.listCalendarEvents()).events).toMatchObject([
    { id: 'series', joinUrl: `${zoom}&from=mail` },
    { id: 'review', joinUrl: teams, attendees: ['Noa Adler'] },
  ]);
});

test.each(['google', 'microsoft'] as const)('people who came have the names that they go by, at %s', async (host) => {
  const invited = [
    { name: 'Haddad, Omar (IT)', email: 'omar.haddad@northwind.example' },
    { email: 'noa.adler@guest.example' },
    { name: 'Bo Berg', email: 'bo@northwind.example', hasDeclined: true },
    { name: 'Lisbon', email: 'lisbon@northwind.example', isRoom: true },
  ];
  const { account, calendars } = await connected(host);
  const self = { ...(host === 'microsoft' && { name: 'Lee, Ann M.' }), email: account.email, self: true };
  const madeBy = 'assistant@northwind.example';
  account.events.push({ ...event('review'), madeBy, attendees: [self, ...invited] });
  const [{ attendees = [], selfName = '' } = {}] = (await calendars.listCalendarEvents()).events;
  expect(attendees).toEqual(['Ann Lee', 'Omar Haddad', 'Noa Adler']);
  expect(selfName).toBe(host === 'google' ? 'Ann Lee' : '');
});

test('an event that cannot be read costs only itself, and one that the user does not attend says so', async () => {
  const { calendars } = await connected('google');
  const self = { self: true, email: 'ann@tavlo.test', responseStatus: 'declined' };
  const times = { start: { dateTime: inHours(1) }, end: { dateTime: inHours(2) } };
  const items = [
    null,
    { id: 'odd people', attendees: 'Ann', ...times },
    { id: 'odd time', start: { dateTime: 7 } },
    { id: 'review', attendees: [{ ...self, responseStatus: 'accepted' }], ...times },
    { id: 'declined', attendees: [self], ...times },
    { id: 'away', eventType: 'outOfOffice', ...times },
  ];
  const end = services.disturb({ path: '/calendar/v3/calendars/primary/events', status: 200, answer: { items } });
  const { events } = await calendars.listCalendarEvents();
  end();
  expect(events.map(({ id, absent }) => [id, absent])).toEqual([
    ['review', false],
    ['declined', true],
    ['away', true],
  ]);
});

test.each(['google', 'microsoft'] as const)(
  'access to %s is renewed when it ends, for several askers once',
  async (host) => {
    const { calendars } = await connected(host, [event('stand-up')]);
    const held = host === 'google' ? tokens.googleTokens : tokens.outlookTokens;
    Object.assign(held ?? {}, { expiresAt: Date.now() + 59_000 });
    const before = saved.mock.calls.length;
    const both = await Promise.all([calendars.listCalendarEvents(), calendars.listCalendarEvents()]);
    expect(both.map(({ events }) => events.length)).toEqual([1, 1]);
    expect(saved.mock.calls.length).toBe(before + 1);
    expect(saved.mock.lastCall?.[1]).toMatchObject({ email: held?.email, refreshToken: expect.stringMatching(/./) });
  },
);

test('access is renewed as it was given, whatever client a workspace brings meanwhile', async () => {
  const { calendars } = await connected('microsoft', [event('review')]);
  for (const other of ['of-a-team', '']) {
    outlookClientId = other;
    Object.assign(tokens.outlookTokens ?? {}, { expiresAt: 0 });
    expect((await calendars.listCalendarEvents()).events).toHaveLength(1);
  }
});

test.each([
  ['connects it again', 'google', 'google', ({ connect }: Mending) => connect()],
  [
    'is back where the company lets them in',
    'microsoft',
    'outlook',
    ({ account, grants }: Mending) => {
      account.grants.push(...grants);
      clock.passed += 15 * 60_000;
    },
  ],
] as const)('a calendar whose sign-in has ended says so until its user %s', async (_how, host, name, mend) => {
  const { account, calendars } = await connected(host, [event('stand-up')]);
  const before = await calendars.listCalendarEvents();
  const grants = takeBack(account);
  expect(await calendars.listCalendarEvents()).toEqual({ ...before, ended: [name] });
  expect(calendars.requests.calendarStatus()[name]).toMatchObject({ connected: true, ended: true });
  const asked = services.calls.length;
  await calendars.listCalendarEvents();
  expect(services.calls.length).toBe(asked);

  await mend({ account, grants, connect: () => calendars.requests.calendarConnect(name) });
  account.events.push(event('review', 2));
  expect(await calendars.listCalendarEvents()).toMatchObject({ events: [{ id: 'stand-up' }, { id: 'review' }] });
  expect(calendars.requests.calendarStatus()[name]).toMatchObject({ connected: true, ended: false });
});

test('a provider that has trouble loses nobody their calendar', async () => {
  const { calendars } = await connected('microsoft');
  Object.assign(tokens.outlookTokens ?? {}, { expiresAt: 0 });
  const error = { error: 'temporarily_unavailable', error_description: 'AADSTS90033: A transient error has occurred.' };
  const end = services.disturb({ path: '/common/oauth2/v2.0/token', status: 503, answer: error });
  expect((await calendars.listCalendarEvents()).failure).toContain('AADSTS90033');
  end();
  expect(await calendars.listCalendarEvents()).toEqual({ events: [], failure: '' });
  expect(tokens.outlookTokens).not.toBe(null);
});

test.each([
  ['google', '/calendar/v3/calendars/primary/events', 403, {}],
  ['microsoft', '/v1.0/me/calendarView', 429, { 'Retry-After': '120' }],
] as const)('%s is left alone after it was asked too often', async (host, path, status, headers) => {
  const { calendars } = await connected(host, [event('stand-up')]);
  await calendars.listCalendarEvents();
  const answer = { error: { message: 'Too many.', errors: [{ domain: 'usageLimits', reason: 'rateLimitExceeded' }] } };
  const end = services.disturb({ path, status, headers, answer });
  const asked = services.calls.length;
  for (const _time of [1, 2]) {
    expect(await calendars.listCalendarEvents()).toMatchObject({ events: [{ id: 'stand-up' }], failure: 'Too many.' });
  }
  expect(services.calls.length).toBe(asked + 1);
  end();
  clock.passed += 121_000;
  expect((await calendars.listCalendarEvents()).failure).toBe('');
});

test('while one calendar refuses, the other one shows, and what the first one told before', async () => {
  const { account } = await connected('google', [event('stand-up')]);
  const { calendars } = await connected('microsoft', [event('review', 2)]);
  const error = { message: 'Google Calendar API has not been used before or it is disabled.' };
  const refuse = () =>
    services.disturb({ path: '/calendar/v3/calendars/primary/events', status: 403, answer: { error } });
  let end = refuse();
  expect(await idsIn(calendars)).toEqual(['review']);
  end();
  expect(await idsIn(calendars)).toEqual(['stand-up', 'review']);
  end = refuse();
  account.events.push(event('lunch'));
  expect(await calendars.listCalendarEvents()).toMatchObject({
    events: [{ id: 'stand-up' }, { id: 'review' }],
    failure: error.message,
  });
  end();
});

test('a calendar that was connected without leave to see it says what to do', async () => {
  const { account, calendars } = await connected('google', [event('stand-up')]);
  for (const grant of account.grants) grant.scopes = ['openid', 'email'];
  expect((await calendars.listCalendarEvents()).failure).toContain('Connect again, and tick the box for it.');
  expect(tokens.googleTokens).not.toBe(null);
});

test('a list without its last pages says so, and keeps what was told before', async () => {
  const { calendars } = await connected(
    'microsoft',
    Array.from({ length: 50 }, (_, index) => event(`call ${index}`, index - 45)),
  );
  const { events } = await calendars.listCalendarEvents();
  const { fetch } = globalThis;
  const isFirst = (address: unknown) => !String(address).includes('skip');
  vi.stubGlobal('fetch', (...asked: Parameters<typeof fetch>) =>
    isFirst(asked[0]) ? fetch(...asked) : Promise.reject(new Error('cut off')),
  );
  const { events: known, failure } = await calendars.listCalendarEvents();
  vi.unstubAllGlobals();
  expect([known, failure]).toEqual([events, expect.stringMatching(/./)]);
});

test.each([
  [
    'disconnected',
    (calendars: Awaited<ReturnType<typeof openCalendars>>) => void calendars.requests.calendarDisconnect('google'),
    [],
  ],
  [
    'another account came',
    () => {
      boundAccount = 'bob';
      tokens.googleTokens = null;
    },
    // Ann, whose token it was, has no other one.
    [['google-calendar.bin', expect.objectContaining({ refreshToken: expect.stringMatching(/./) }), 'ann']],
  ],
])('what a slow answer brings is not the next one’s when meanwhile it was %s', async (_what, change, stored) => {
  const { calendars } = await connected('google', [event('private')]);
  Object.assign(tokens.googleTokens ?? {}, { expiresAt: 0 });
  const end = services.disturb({ path: '/token', delayMs: 100 });
  const listing = calendars.listCalendarEvents();
  change(calendars);
  saved.mockReset();
  expect(await listing).toEqual({ events: [], failure: '' });
  end();
  expect(saved.mock.calls).toEqual(stored);
  expect(tokens.googleTokens).toBe(null);
});

test('without its secret, a client of the user’s own gives way to the one of the build', () => {
  const baked = { clientId: 'built', clientSecret: 'in' };
  const own = { settingsId: ' own ', baked };
  expect(resolveGoogleCalendarClient(own)).toEqual({ ...baked, source: 'baked' });
  expect(resolveGoogleCalendarClient({ ...own, envSecret: 's' })).toMatchObject({ clientId: 'own', clientSecret: 's' });
  expect(resolveGoogleCalendarClient({ ...own, baked: null })).toMatchObject({ clientId: 'own', clientSecret: '' });
});

test('the page of a provider can be in a tab of its own, as Firefox has them for its containers', async () => {
  const calendars = await openCalendars();
  const browser = signInAs('zoe@tavlo.test', { returns: false });
  const connecting = calendars.requests.calendarConnect('google');
  await vi.waitFor(() => expect(browser.back()).not.toBe(''));
  const [planted, back] = [new URL(browser.back()), new URL(browser.back())];
  planted.searchParams.set('state', 'guessed');
  for (const address of [planted, back]) {
    address.searchParams.set(TAB_MARK, '');
    await fetch(address);
  }
  expect(await connecting).toEqual({ provider: 'google', email: 'zoe@tavlo.test' });
});

test('whoever needs an administrator at Microsoft reads so, also in the browser', async () => {
  const person = { host: 'microsoft', email: 'eve@northwind.example', name: 'Eve', events: [] } as const;
  services.addCalendarAccount({ ...person, events: [], agreesToLittle: true });
  const calendars = await openCalendars();
  const { lastPage } = signInAs(person.email);
  await expect(calendars.requests.calendarConnect('outlook')).rejects.toThrow('an administrator to approve Tavlo');
  await expect.poll(lastPage).toContain('an administrator to approve Tavlo');
});

test('a sign-in that is refused, or ends under another account, connects nothing', async () => {
  const calendars = await openCalendars();
  const connect = () => calendars.requests.calendarConnect('google');
  signInAs('ann@tavlo.test', { decision: 'deny' });
  await expect(connect()).rejects.toThrow('Sign-in was cancelled.');
  await expect(calendars.requests.calendarConnect('outlook')).rejects.toThrow('Sign-in was cancelled.');
  const { lastPage } = signInAs('ann@tavlo.test', { ticks: false });
  await expect(connect()).rejects.toThrow('Connect again, and tick the box for it.');
  // Who goes on in the browser would take the calendar for connected.
  await expect.poll(lastPage).toContain('Connect again, and tick the box for it.');
  signInAs('ann@tavlo.test');
  const end = services.disturb({ path: '/token', delayMs: 50 });
  const connecting = connect();
  boundAccount = 'bob';
  await expect(connecting).rejects.toThrow('Sign-in was cancelled.');
  end();
  expect(tokens.googleTokens).toBe(null);
  await expect(calendars.requests.calendarConnect('icloud')).rejects.toThrow('Unknown');
  expect(published).not.toHaveBeenCalled();
});
