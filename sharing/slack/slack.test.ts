import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createSecretFiles } from '../../account/secret-file';
import { createQuitBlockers } from '../../core/quit-blockers';
import type { Settings } from '../../core/settings-values';
import { workingFolder } from '../../core/working-folder';
import { approvingBrowser } from '../../tests/approving-browser';
import { openRecordings } from '../../tests/captures';
import { freePort } from '../../tests/free-port';
import { standInStorage } from '../../tests/secure-storage';
import { environmentFor, type LocalServices, startLocalServices } from '../../tools/services';
import { LOCAL_SLACK_CLIENT } from '../../tools/services/slack-host';
import { createShareLedger } from '../share-ledger';
import { createSharesUnderWay } from '../shares-under-way';
import { createSlack } from './slack';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-slack-'));
const videos = join(folder, 'library', 'videos');
const FILM = Buffer.alloc(3_000_000, 'a film ');
const NOA = { recordingId: 'film', userId: 'U0NOA', userName: 'Noa', userEmail: '', note: '' };

let services: LocalServices;
let library: Awaited<ReturnType<typeof openRecordings>>;
let accountId: string;
let browser: ReturnType<typeof approvingBrowser>;
const restartIfQuiet = vi.fn();
let keyring: string | null;

beforeAll(async () => {
  // Other tests make copies for sharing at the same time.
  vi.stubEnv('TMPDIR', folder);
  services = await startLocalServices({ folder: join(folder, 'services'), ports: { slack: 0 } });
  library = await openRecordings({ folder, library: join(folder, 'library') });
  mkdirSync(videos, { recursive: true });
  writeFileSync(join(videos, 'film.mp4'), FILM);
  await library.catalogue.run(
    `INSERT INTO recordings (id, title, created_at, duration_ms, mime_type, storage_mode, video_key)
     VALUES ('film', 'Demo: day 1/2', '2026-03-12', 1000, 'video/mp4', 'local', 'videos/film.mp4')`,
  );
});
afterAll(async () => {
  await library?.catalogue.close();
  await services?.close();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});
beforeEach(() => {
  accountId = 'ann';
  keyring = 'of Ann';
  browser = approvingBrowser('ann@tavlo.test');
  restartIfQuiet.mockReset();
});

const ledger = () => createShareLedger(library);

/** Starts one copy of the program. Several can share a data folder, but not the port. */
async function openSlack({ userData = mkdtempSync(join(folder, 'data-')), port = 0, returnPage = '' } = {}) {
  const tokens = { slackToken: '', slackUserToken: '', slackRenewal: null };
  const accountHome = () => join(userData, 'accounts', accountId);
  const underWay = createSharesUnderWay(createQuitBlockers());
  const slack = createSlack({
    settings: () => ({ ...library.settings(), slackClientId: '', slackClientSecret: '' }) as Settings,
    tokens,
    secrets: createSecretFiles({ storage: standInStorage(keyring), userData, accountHome }),
    accountHome,
    libraryContext: () => ({ ...library.library.libraryContext(), accountId }),
    catalogue: library.catalogue,
    recordings: library.recordings,
    ledger: ledger(),
    underWay,
    openInBrowser: (address) => browser.open(address),
    onBrowserReturned: () => {},
    publishAppConnections: () => {},
    restartIfQuiet,
    environment: environmentFor(services),
    port: port || (await freePort()),
    ...(returnPage && { ownApp: { clientId: LOCAL_SLACK_CLIENT, returnPage } }),
  });
  const { requests } = slack;
  return {
    ...slack,
    tokens,
    underWay,
    userData,
    connect: (pasted?: string) => requests.slackConnect(pasted),
    share: (more = {}) => requests.slackShare({ ...NOA, ...more }),
    people: (query = '') => requests.slackContacts(query),
    status: () => requests.slackStatus(),
  };
}

const copies = () => readdirSync(workingFolder()).filter((name) => name.startsWith('share-'));
const filesOf = (path: string): string[] =>
  readdirSync(path, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));

test('sends a recording as a message from the user, and remembers who got it', async () => {
  const slack = await openSlack();
  expect(await slack.status()).toMatchObject({ connected: false, canSignIn: true, needsSignIn: true });
  expect(await slack.connect()).toMatchObject({ user: 'ann', team: 'Northwind Studio' });
  expect(restartIfQuiet).toHaveBeenCalledOnce();
  expect(await slack.status()).toMatchObject({ connected: true, user: 'ann', via: 'user' });
  const stored = filesOf(slack.userData).map((path) => readFileSync(path, 'latin1'));
  expect(stored.length).toBeGreaterThan(1);
  expect(stored.join()).not.toContain('xoxp-');

  expect(await slack.share()).toMatchObject({ permalink: '', self: false });
  const message = services.slackMessages().at(-1);
  expect(message).toMatchObject({ to: 'U0NOA', text: 'Tavlo: Demo: day 1/2', file: { name: 'Demo-day-1-2.mp4' } });
  const arrived = await fetch(`${services.addresses.slack}/files/${message?.file.id}`);
  expect(Buffer.from(await arrived.arrayBuffer()).equals(FILM)).toBe(true);
  expect(copies()).toEqual([]);
  expect(await ledger().sharedWithFor('film')).toMatchObject([{ name: 'Noa', via: 'slack' }]);

  // As the dialog writes plain text, code, a heading, an address that the user has typed, and a link.
  const [address, link] = ['https://a.example/__b__', 'https://a.example/here'];
  const typed = '2*3*4 a__b__c `__init__` ____________';
  await slack.share({
    note: `${typed}\n\n# *All* of **A** **B**\n\n[${address}](${address}) [here](${link}) **Ann**’s 请看**重点**，谢谢`,
  });
  const text = `${typed}\n\n_All_ of *A* *B*\n\n${address} here (${link}) *Ann*’s 请看 *重点* ，谢谢`;
  expect(services.slackMessages().at(-1)).toMatchObject({ text });

  // The message has arrived, so this is no failure.
  vi.spyOn(library.catalogue, 'run').mockRejectedValueOnce(new Error('database or disk is full'));
  expect(await slack.share()).toMatchObject({ self: false });

  services.disturb({ path: '/api/conversations.open', status: 500, answer: {}, times: 1 });
  await expect(slack.share()).rejects.toThrow('Slack could not do that.');

  // Nobody knows whether the message has arrived, and simply trying again could send it twice.
  const page = '<h1>Gateway timeout</h1>';
  services.disturb({ path: '/api/files.completeUploadExternal', status: 504, page, times: 1 });
  await expect(slack.share()).rejects.toThrow('Check in Slack before you send it again.');

  services.revokeSlackTokens();
  expect(await slack.status()).toMatchObject({ connected: false, ended: true });
  slack.requests.slackDisconnect();
  expect((await slack.status()).ended).toBe(undefined);
  expect(filesOf(slack.userData).filter((path) => /slack-(token|user|identity)/.test(path))).toEqual([]);
});

test('finds everybody in a large workspace, waits if Slack asks for it, and loads the list only once', async () => {
  const email = 'a.adler@northwind.example';
  services.addSlackMembers([
    ...Array.from({ length: 1450 }, (_, i) => ({ id: `U${i}`, name: `p${i}`, real_name: `Person ${i}`, profile: {} })),
    { id: 'UANN', name: 'ann', real_name: 'Ann Adler', profile: { email } },
  ]);
  const slack = await openSlack();
  await slack.connect();
  const busy = { ok: false, error: 'ratelimited' };
  services.disturb({ path: '/api/users.list', status: 429, answer: busy, headers: { 'Retry-After': '0' }, times: 2 });
  const before = services.calls.length;
  const [last, everybody, nobody] = await Promise.all(['person 1449', '', 'slackbot'].map(slack.people));
  expect(last?.map(({ realName }) => realName)).toEqual(['Person 1449']);
  expect([everybody?.length, nobody]).toEqual([20, []]);
  // All addresses contain an "o", and the Enter key picks the first person.
  expect(await slack.people('o')).toMatchObject([{ displayName: 'Omar' }, ...Array(19).fill({})]);
  // Noa's address ends like this one.
  expect(await slack.people(email)).toMatchObject([{ realName: 'Ann Adler' }, { displayName: 'Noa' }]);
  expect(services.calls.slice(before).filter(({ path }) => path === '/api/users.list')).toHaveLength(4);

  const { slackUserToken } = slack.tokens;
  slack.tokens.slackUserToken = 'xoxp-taken-back';
  expect(await slack.people('person')).toEqual([]);
  const asked = services.calls.length;
  expect(await slack.people('person')).toEqual([]);
  expect(services.calls.length).toBe(asked);
  Object.assign(slack.tokens, { slackUserToken });
  expect(await slack.people('person 1449')).toHaveLength(1);
});

test('a connection lasts longer than the half day for which Slack grants access', async () => {
  const slack = await openSlack();
  await slack.connect();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 13 * 60 * 60_000 });
  const asked = Promise.all([slack.people('noa'), slack.status()]);
  // Each save of the settings does this.
  Object.assign(slack.tokens, structuredClone(slack.tokens));
  const [people, status] = await asked;
  expect([people.length, status.connected]).toEqual([1, true]);
  vi.setSystemTime(Date.now() + 13 * 60 * 60_000);
  // Access also expires during the upload.
  services.disturb({ path: '/upload/v1/*', status: 429, answer: {}, headers: { 'Retry-After': '1' }, times: 1 });
  const sharing = slack.share();
  await vi.waitFor(() => expect(services.calls.at(-1)?.path).toContain('/upload/'));
  vi.setSystemTime(Date.now() + 13 * 60 * 60_000);
  expect(await sharing).toMatchObject({ self: false });
  vi.useRealTimers();
});

test("doesn't upload a recording that is too large for Slack", async () => {
  truncateSync(join(videos, 'film.mp4'), 1024 ** 3 + 1);
  const slack = await openSlack();
  await slack.connect();
  const asked = services.calls.length;
  await expect(slack.share()).rejects.toThrow('Slack takes files up to 1 GB');
  expect(services.calls.length).toBe(asked);
  writeFileSync(join(videos, 'film.mp4'), FILM);
});

test('an approval for a sign-in that we have not begun connects nothing', async () => {
  browser = approvingBrowser('ann@tavlo.test', { returns: false });
  const slack = await openSlack();
  const connecting = slack.connect();
  await vi.waitFor(() => expect(browser.back()).not.toBe(''));
  const foreign = new URL(browser.back());
  foreign.searchParams.set('state', 'of a stranger');
  expect(await (await fetch(foreign)).text()).toContain('Sign-in failed');
  expect((await fetch(browser.back(), { headers: { 'Sec-Fetch-Dest': 'image' } })).status).toBe(400);
  expect((await fetch(new URL('/else', foreign))).status).toBe(404);
  expect(await (await fetch(browser.back())).text()).toContain('The app is restarting.');
  expect(await connecting).toMatchObject({ user: 'ann' });

  foreign.searchParams.delete('state');
  foreign.searchParams.set('error', 'Your recordings are locked. Call 0900 1234.');
  expect(await (await fetch(foreign)).text()).not.toContain('0900');
  foreign.searchParams.delete('error');
  expect(await (await fetch(foreign)).text()).toContain('Almost done');
  expect((await slack.status()).connected).toBe(true);
  browser = approvingBrowser('ann@tavlo.test', { decision: 'deny' });
  await expect(slack.connect()).rejects.toThrow('access_denied');
});

test("the program's own app can send the browser back through a page of its maker", async () => {
  const [port, returnPage] = [await freePort(), 'https://tavlo.example/slack/'];
  browser = approvingBrowser('ann@tavlo.test', { returns: false });
  const slack = await openSlack({ port, returnPage });
  const connecting = slack.connect();
  await vi.waitFor(() => expect(browser.back().split('?')[0]).toBe(returnPage));
  await fetch(`http://127.0.0.1:${port}/slack/callback${new URL(browser.back()).search}`);
  expect(await connecting).toMatchObject({ user: 'ann' });
});

test('finishes a sign-in if another copy of the program gets the answer, or if it comes too late', async () => {
  const first = await openSlack();
  await first.signIn.ensureCallbackServer();
  const port = Number(new URL((await startSignIn(first)).back).port);
  const second = await openSlack({ userData: first.userData, port });
  browser = approvingBrowser('ann@tavlo.test');
  expect(await second.connect()).toMatchObject({ user: 'ann' });

  const { back } = await startSignIn(first);
  expect(await (await fetch(back)).text()).toContain('Almost done');
  expect((await first.status()).pendingSignIn).toBe(true);
  accountId = 'bob';
  expect((await first.status()).pendingSignIn).toBe(false);
  accountId = 'ann';
  browser = approvingBrowser('nobody is asked');
  expect(await first.connect()).toMatchObject({ user: 'ann' });
  await first.signIn.closeCallbackServer();
});

test.runIf(process.getuid?.() === 0)('lets the user paste the approval if another user has the port', async () => {
  const port = await freePort();
  const script = `require('net').createServer(() => {}).listen(${port}, '127.0.0.1', () => console.log('up'))`;
  const other = spawn(process.execPath, ['-e', script], { uid: 65_534, cwd: '/', stdio: ['ignore', 'pipe', 'ignore'] });
  await once(other.stdout, 'data');
  const slack = await openSlack({ port });
  browser = approvingBrowser('ann@tavlo.test', { returns: false });
  await expect(slack.connect()).rejects.toThrow('Another user of this computer');
  expect(await slack.connect(browser.back())).toMatchObject({ user: 'ann' });
  other.kill();
});

/** Leaves a sign-in that the user has approved, but for which the program no longer waits. */
async function startSignIn({ connect, signIn }: Awaited<ReturnType<typeof openSlack>>) {
  browser = approvingBrowser('ann@tavlo.test', { returns: false });
  const connecting = connect();
  await vi.waitFor(() => expect(browser.back()).not.toBe(''));
  signIn.cancel();
  await expect(connecting).rejects.toThrow('Slack sign-in was cancelled.');
  return { back: browser.back() };
}

test.each([
  [
    'is cancelled',
    'Sharing was cancelled.',
    (slack: Awaited<ReturnType<typeof openSlack>>) => slack.underWay.cancel(NOA.recordingId),
  ],
  [
    'is interrupted by a change of account',
    'Connect Slack in Settings to share.',
    () => {
      accountId = 'bob';
    },
  ],
])('a share that %s reaches nobody', async (_what, sentence, happen) => {
  const slack = await openSlack();
  await slack.connect();
  const before = services.slackMessages().length;
  const asked = services.calls.length;
  const end = services.disturb({ path: '/upload/v1/*', delayMs: 300 });
  const sharing = slack.share();
  const failed = expect(sharing).rejects.toThrow(sentence);
  await vi.waitFor(() =>
    expect(
      services.calls
        .slice(asked)
        .map(({ path }) => path)
        .join(),
    ).toContain('/upload/v1'),
  );
  happen(slack);
  await failed;
  end();
  expect(services.slackMessages().length).toBe(before);
  expect(copies()).toEqual([]);
});

test("doesn't claim that nobody got a recording if the user cancels while Slack is already sending it", async () => {
  const slack = await openSlack();
  await slack.connect();
  const before = services.slackMessages().length;
  const end = services.disturb({ path: '/api/files.completeUploadExternal', delayMs: 1_500 });
  const failed = expect(slack.share()).rejects.toThrow('Check in Slack before you send it again.');
  await vi.waitFor(() => expect(services.calls.at(-1)?.path).toBe('/api/files.completeUploadExternal'), 20_000);
  slack.underWay.cancel(NOA.recordingId);
  await failed;
  await vi.waitFor(() => expect(services.slackMessages().length).toBe(before + 1), 20_000);
  end();
});

test('sends nothing for the former account if another one comes into use while a copy is made', async () => {
  const slack = await openSlack();
  await slack.connect();
  const asked = services.calls.length;
  const sharing = slack.share();
  accountId = 'bob';
  await expect(sharing).rejects.toThrow('Connect Slack in Settings to share.');
  expect(services.calls.length).toBe(asked);
});

test("doesn't restart if the user has connected Slack in order to share something", async () => {
  const slack = await openSlack();
  await slack.requests.slackConnect('', true);
  expect(restartIfQuiet).not.toHaveBeenCalled();
  expect(await slack.share()).toMatchObject({ self: false });
});

test('without a keyring, the connection lasts for this run, and nothing restarts', async () => {
  keyring = null;
  const slack = await openSlack();
  await slack.connect();
  expect(restartIfQuiet).not.toHaveBeenCalled();
  expect((await slack.status()).connected).toBe(true);
  // If users can't have a conversation with themselves, the file only gets into their own files.
  const { userId = '' } = await slack.status();
  services.disturb({ path: '/api/conversations.open', status: 200, answer: { ok: false, error: 'x' }, times: 1 });
  expect(await slack.share({ userId })).toMatchObject({ self: true, channelId: '' });
});
