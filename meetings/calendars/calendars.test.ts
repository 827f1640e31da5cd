import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { AccountTokens } from '../../account/account-state';
import * as loopback from '../../account/oauth-loopback';
import { isGroup, mergeNames } from '../../core/person-names';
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

/** The client id that Tavlo uses at Microsoft. A workspace can bring another one. */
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

test('merges both calendars into one list, with all their pages', async () => {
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

test('finds the call and the people of an invitation in Outlook, however long it is', async () => {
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

test.each(['google', 'microsoft'] as const)('names people as they call themselves, at %s', async (host) => {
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

test('knows that there are others in a meeting for which Google names only the user', async () => {
  const { account, calendars } = await connected('google');
  const invited = Array.from({ length: 100 }, (_, i) => ({ email: `person${i}@northwind.example` }));
  account.events.push({ ...event('town hall'), attendees: [{ email: account.email, self: true }, ...invited] });
  const [{ attendees = [] } = {}] = (await calendars.listCalendarEvents()).events;
  expect(mergeNames(attendees)).toEqual(['Ann Lee', 'Everyone else']);
  expect(attendees.map(isGroup)).toEqual([false, true]);
});

test("skips only events that can't be read, and marks those that the user doesn't attend", async () => {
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
  'renews expired access to %s, only once for several requests',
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

test('renews access with the client that it was given to, even if a workspace has brought another one', async () => {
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
    'is let in by their company again',
    'microsoft',
    'outlook',
    ({ account, grants }: Mending) => {
      account.grants.push(...grants);
      clock.passed += 15 * 60_000;
    },
  ],
] as const)('says that a sign-in to a calendar has ended until its user %s', async (_how, host, name, mend) => {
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

test('keeps a calendar connected while its provider has trouble', async () => {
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
] as const)('stops asking %s for a while after too many requests', async (host, path, status, headers) => {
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

test('shows the other calendar while one refuses, and the earlier events of the one that refuses', async () => {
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

test('says what to do when a calendar was connected without permission to read it', async () => {
  const { account, calendars } = await connected('google', [event('stand-up')]);
  for (const grant of account.grants) grant.scopes = ['openid', 'email'];
  expect((await calendars.listCalendarEvents()).failure).toContain('Connect again, and tick the box that allows it.');
  expect(tokens.googleTokens).not.toBe(null);
});

test('reports that the last pages of a list are missing, and keeps the earlier events', async () => {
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
    'the calendar was disconnected',
    (calendars: Awaited<ReturnType<typeof openCalendars>>) => void calendars.requests.calendarDisconnect('google'),
    [],
  ],
  [
    'another account signed in',
    () => {
      boundAccount = 'bob';
      tokens.googleTokens = null;
    },
    // The new token is saved for Ann, because her old one no longer works.
    [['google-calendar.bin', expect.objectContaining({ refreshToken: expect.stringMatching(/./) }), 'ann']],
  ],
])("doesn't use a slow answer if %s meanwhile", async (_what, change, stored) => {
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

test("uses the client of the build if the user's own has no secret", () => {
  const baked = { clientId: 'built', clientSecret: 'in' };
  const own = { settingsId: ' own ', baked };
  expect(resolveGoogleCalendarClient(own)).toEqual({ ...baked, source: 'baked' });
  expect(resolveGoogleCalendarClient({ ...own, envSecret: 's' })).toMatchObject({ clientId: 'own', clientSecret: 's' });
  expect(resolveGoogleCalendarClient({ ...own, baked: null })).toMatchObject({ clientId: 'own', clientSecret: '' });
});

test('accepts a sign-in that ends in another tab, as with Firefox containers', async () => {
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

test('tells users who need an administrator at Microsoft, also in the browser', async () => {
  const person = { host: 'microsoft', email: 'eve@northwind.example', name: 'Eve', events: [] } as const;
  services.addCalendarAccount({ ...person, events: [], agreesToLittle: true });
  const calendars = await openCalendars();
  const { lastPage } = signInAs(person.email);
  await expect(calendars.requests.calendarConnect('outlook')).rejects.toThrow('an administrator has to approve Tavlo');
  await expect.poll(lastPage).toContain('an administrator has to approve Tavlo');
});

test('connects nothing when a sign-in is refused, or ends under another account', async () => {
  const calendars = await openCalendars();
  const connect = () => calendars.requests.calendarConnect('google');
  signInAs('ann@tavlo.test', { decision: 'deny' });
  await expect(connect()).rejects.toThrow('Sign-in was cancelled.');
  await expect(calendars.requests.calendarConnect('outlook')).rejects.toThrow('Sign-in was cancelled.');
  const { lastPage } = signInAs('ann@tavlo.test', { ticks: false });
  await expect(connect()).rejects.toThrow('Connect again, and tick the box that allows it.');
  // Otherwise, a user who stays in the browser would think that the calendar is connected.
  await expect.poll(lastPage).toContain('Connect again, and tick the box that allows it.');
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
