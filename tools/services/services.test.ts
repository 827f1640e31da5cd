/*
 * Runs the program's real account code against the local services, with a scripted browser in the
 * place of the user. All tests share one set of services, one folder and one browser page, so
 * people and cookies from earlier tests are still there later. That is why each test signs up
 * addresses of its own. A browser sign-in follows the same pattern throughout: start it without
 * awaiting, fill in the page, then await the result.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createAccount } from '../../account/account';
import * as loopback from '../../account/oauth-loopback';
import { openBrowser } from '../../tests/browser';
import { freePort } from '../../tests/free-port';
import { isRoot, NOBODY, runAs } from '../../tests/other-user';
import { environmentFor, findLocalServices, type LocalServices, startLocalServices } from '.';
import { digest, factorCode } from './credentials';

let folder: string;
let services: LocalServices;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'services-'));
  // Port 0 lets the system choose free ports. The tests therefore take the real addresses from
  // services.addresses.
  services = await startLocalServices({ folder, ports: { accountApi: 0, webConsole: 0, hostedAi: 0, hostedAuth: 0 } });
  browser = await openBrowser();
  page = await browser.newPage();
  page.setDefaultTimeout(10_000);
  // Waits only until the navigation is committed, not until the page has loaded. The tests then
  // wait for the elements they need.
  loopback.configure({ openInBrowser: (address) => page.goto(address, { waitUntil: 'commit' }) });
});
afterAll(async () => {
  // The question marks cover a beforeAll that failed before it assigned these. The folder goes
  // last, after the services that use it have closed.
  await browser?.close();
  await services?.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Opens the program's account with the test's browser in place of the user's. The usual port for the return may be in
 * use on this computer.
 */
async function openAccount() {
  const account = createAccount({
    environment: environmentFor(services),
    nameFromUser: ({ email }) => email,
    resolveMemberDisplayName: (name, email) => name || email,
    returnPort: await freePort(),
  });
  // No session is loaded and none is kept, so each account from here starts signed out, even if
  // the browser's page still has cookies.
  account.configure({ config: {}, loadSession: () => null, saveSession: () => ({ ok: true }) });
  return account;
}

test('signs up a new user in the browser, who adds an authenticator app and works with a colleague', async () => {
  const account = await openAccount();
  // Not awaited yet: the promise settles only after the form below has been sent, so awaiting it
  // here would wait forever.
  const signUp = account.signUpWithBrowser();
  await page.getByLabel('Your name').fill('Ann Example');
  await page.getByLabel('Email').fill('ann@tavlo.test');
  await page.getByLabel('Password').fill('correct horse');
  await page.getByRole('button', { name: 'Create account' }).click();
  expect(await signUp).toMatchObject({ signedIn: true, displayName: 'Ann Example', ageStatus: 'unknown' });
  await page.getByRole('heading', { name: "You're signed in" }).waitFor();

  // "Manage account" opens the console signed in, but doesn't use up the program's refresh token.
  await page.context().clearCookies();
  // With the cookies gone, only the address itself can have signed the browser in. The checks
  // below make sure that no token stays visible in it and that the program can still refresh its
  // own.
  await page.goto(await account.consoleUrl());
  await page.getByRole('heading', { name: 'Hello, Ann' }).waitFor();
  expect(page.url()).not.toContain('token');
  expect(await account.refreshAccessToken()).not.toBe('');

  await page.getByLabel('Name').fill('Studio');
  await page.getByRole('button', { name: 'Create' }).click();
  await page.getByRole('heading', { name: 'Studio' }).waitFor();
  // Ann also has the personal workspace that each new person gets, so the team is picked by its
  // type.
  const studio = (await account.listWorkspaces()).organizations.find(({ type }) => type === 'team');
  await account.inviteWorkspaceMember(studio?.id ?? '', 'bob@tavlo.test');

  await page.getByRole('link', { name: 'Account' }).click();
  await page.getByRole('button', { name: 'Set up' }).click();
  // The page shows the key with spaces, which have to go before a code is computed from it.
  const secret = (await page.locator('code.key').innerText()).replaceAll(' ', '');
  await page.getByLabel('Code from the app').fill(factorCode(secret));
  await page.getByRole('button', { name: 'Turn on' }).click();
  await page.getByRole('button', { name: 'Turn off' }).waitFor();

  // A second account object plays Bob's program, but it drives the same browser page as Ann's.
  const bob = await openAccount();
  const joining = bob.signInWithGoogle();
  await page.getByLabel('Google address').fill('bob@tavlo.test');
  await page.getByRole('button', { name: 'Continue' }).click();
  expect(await joining).toMatchObject({ email: 'bob@tavlo.test' });
  await page.getByRole('heading', { name: "You're signed in" }).waitFor();
  // The invite was sent as a mail to the services' own inbox, so Bob finds its link there.
  await page.goto(`${services.addresses.webConsole}/inbox`);
  await page.getByRole('link', { name: 'Open' }).click();
  await page.getByRole('button', { name: 'Join Studio' }).click();
  await page.getByText('ann@tavlo.test').waitFor();
  expect(await bob.listOrgMembers(studio?.id ?? '')).toEqual([
    { email: 'ann@tavlo.test', name: 'Ann Example', avatar: '' },
    { email: 'bob@tavlo.test', name: 'bob@tavlo.test', avatar: '' },
  ]);

  // The password alone no longer opens Ann's account, and after the refusal, Bob is still signed in.
  await expect(bob.signInWithPassword('ann@tavlo.test', 'correct horse')).rejects.toThrow('authenticator app');
  expect(await bob.listAccounts()).toMatchObject([{ email: 'bob@tavlo.test', active: true }]);
  const second = bob.signInWithBrowser();
  await page.getByLabel('Email').fill('ann@tavlo.test');
  await page.getByLabel('Password').fill('correct horse');
  await page.getByRole('button', { name: 'Sign in' }).click();
  // A wrong code first, to show that the same sign-in can continue with the right one afterwards.
  await page.getByLabel('Code').fill('000000');
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('alert').waitFor();
  await page.getByLabel('Code').fill(factorCode(secret));
  await page.getByRole('button', { name: 'Continue' }).click();
  // The empty object matches any account, here Bob's. Ann's was added second and is now the active
  // one.
  expect(await second).toMatchObject({ email: 'ann@tavlo.test', accounts: [{}, { active: true }] });
  await page.getByRole('heading', { name: "You're signed in" }).waitFor();
});

test('reports an abandoned browser sign-in as cancelled', async () => {
  const account = await openAccount();
  const waiting = account.signInWithBrowser();
  await page.getByRole('heading', { name: 'Sign in' }).waitFor();
  // Starting another sign-in ends the one that is still waiting, with a code that differs from
  // that of a cancellation.
  const second = account.signInWithBrowser();
  await expect(waiting).rejects.toMatchObject({ code: 'SIGN_IN_SUPERSEDED' });
  // The cancellation below rejects this promise before expect looks at it. Without a handler by
  // then, it would count as an unhandled rejection and fail the run.
  second.catch(() => {});
  await account.cancelBrowserAuth();
  await expect(second).rejects.toMatchObject({ code: 'SIGN_IN_CANCELLED' });

  // The browser has returned, but the service never answers who has signed in.
  await services.addPerson({ email: 'cleo@tavlo.test', password: 'correct horse' });
  // Has to be in place before the sign-in starts. The heading below shows that the browser's part
  // is complete, so the cancellation hits the program while it waits for the handoff.
  const speakAgain = services.disturb({ path: '/auth/oauth/handoff', silent: true });
  const third = account.signInWithBrowser();
  third.catch(() => {});
  await page.getByLabel('Email').fill('cleo@tavlo.test');
  await page.getByLabel('Password').fill('correct horse');
  await page.getByRole('button', { name: 'Sign in' }).click();
  await page.getByRole('heading', { name: "You're signed in" }).waitFor();
  await account.cancelBrowserAuth();
  await expect(third).rejects.toMatchObject({ code: 'SIGN_IN_CANCELLED' });
  // Ends the disturbance, because the following tests use the same services.
  speakAgain();
});

test('gives out a recovery key only for the code from the inbox', async () => {
  const account = await openAccount();
  const { userId } = await account.signUpWithPassword('eve@tavlo.test', 'correct horse');
  const post = (path: string, body: object) =>
    account.adminFetch(`/encryption/recovery${path}`, { method: 'POST', body });
  await post('/setup', { accountId: userId, wrappedRWK: 'w', challengeSecret: 's' });
  // Starting a recovery returns only an id. The code arrives by mail.
  const { verificationId } = await post('/initiate', { accountId: userId });
  await expect(post('/verify', { verificationId, code: 'wrong' })).rejects.toMatchObject({ status: 403 });
  // Takes the newest mail, so nothing else may send one between the start of the recovery and this
  // line.
  const { code } = services.mails().at(-1) ?? {};
  const released = { challengeSecret: 's', serverMaterial: { accountId: userId, wrappedRWK: 'w' } };
  expect(await post('/verify', { verificationId, code })).toEqual(released);
  // The wrong code before didn't use up the verification, but the right one did: the same pair is
  // refused the second time.
  await expect(post('/verify', { verificationId, code })).rejects.toMatchObject({ status: 403 });
});

test('refuses forms of other sites and sign-ins for other addresses', async () => {
  // Hides the global console within this test.
  const console = services.addresses.webConsole;
  const form = { method: 'POST', body: 'email=ann@tavlo.test&password=correct horse' };
  // The password is right, but the foreign Origin has to be enough for a refusal.
  expect((await fetch(`${console}/login`, { ...form, headers: { Origin: 'https://evil.test' } })).status).toBe(403);
  const page = await (
    await fetch(`${console}/login?app_redirect=https://evil.test/auth/callback&next=//evil.test`)
  ).text();
  // Covers both parameters at once: neither the return address nor the next page may appear
  // anywhere in the form.
  expect(page).not.toContain('evil.test');
});

// Only root can start processes as another user, so the test is skipped for everybody else.
test.runIf(isRoot)('lets no other user of the computer read the inbox or pose as the services', async () => {
  const { accountApi, webConsole } = services.addresses;
  // Shows first that the real services are found, so that the null at the end can't come from a
  // search that never succeeds.
  expect(await findLocalServices(folder, Number(new URL(accountApi).port))).toMatchObject({
    addresses: services.addresses,
  });
  const read = `fetch('${webConsole}/inbox').then(({ status }) => console.log(status))`;
  expect(await runAs(NOBODY, read)).toBe('403\n');

  // The answer by which the services are recognised, copied exactly. An impostor with it differs
  // only in the user who runs it.
  const identity = JSON.stringify({ folder: digest(folder), addresses: services.addresses });
  // Listens on a free port and prints its number, which Number reads from the output below.
  const pose = `require('http').createServer((_, answer) => answer.end('${identity}'))
    .listen(0, '127.0.0.1', function () { console.log(this.address().port) })`;
  // The same impostor is accepted when it runs as root, user 0. The refusal in the next line is
  // therefore due to the user alone, not to a mistake in the copied answer.
  expect(await findLocalServices(folder, Number(await runAs(0, pose)))).not.toBeNull();
  expect(await findLocalServices(folder, Number(await runAs(NOBODY, pose)))).toBeNull();
});
