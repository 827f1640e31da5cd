/**
 * The sign-ins of Google and Microsoft. They follow the documentation: "OAuth 2.0 for desktop apps" and "How to handle
 * granular permissions" by Google, "Microsoft identity platform and OAuth 2.0 authorization code flow" and "Manage app
 * consent policies" by Microsoft.
 */

import { createHash, randomUUID } from 'node:crypto';
import { type CalendarAccount, type CalendarHost, type Grant, sampleEvents } from './calendar-accounts';
import { entryPage, renderPage } from './console-pages';
import { digest, makeJwt, randomToken, readJwt } from './credentials';
import { getGoogleEvent, listGoogleEvents } from './google-events';
import { type Answer, type Call, formOfOwnPage, Refusal, type Route } from './http';
import { html } from './markup';
import { listOutlookEvents } from './outlook-events';
import type { Records } from './records';
import { microsoftId, teamsRoutes } from './teams-host';

/** The client ids under which Google and Microsoft know the program here. */
export const LOCAL_CLIENTS = {
  google: { id: 'tavlo-local.apps.googleusercontent.com', secret: 'local-google-secret' },
  microsoft: { id: '00000000-7a76-106c-0000-000000000000' },
};

const NAMES = { google: 'Google', microsoft: 'Microsoft' };
const CODE_LIFETIME_MS = 10 * 60_000;

/** Scopes that tell who the user is. Google asks for all of them at once, and returns some under another name. */
const IDENTITY_SCOPES: Record<string, string> = {
  openid: 'openid',
  email: 'https://www.googleapis.com/auth/userinfo.email',
  profile: 'https://www.googleapis.com/auth/userinfo.profile',
};

/** Each of these lets a program read the events of the user's own calendar. */
const GOOGLE_CALENDAR_SCOPES = [
  'calendar',
  'calendar.readonly',
  'calendar.events',
  'calendar.events.readonly',
  'calendar.events.owned',
  'calendar.events.owned.readonly',
].map((name) => `https://www.googleapis.com/auth/${name}`);

const OUTLOOK_SCOPES = ['Calendars.Read', 'Calendars.ReadWrite'];

const KNOWN_SCOPES = {
  google: [...Object.keys(IDENTITY_SCOPES), ...GOOGLE_CALENDAR_SCOPES],
  microsoft: [
    ...['openid', 'email', 'profile', 'offline_access'],
    ...[...OUTLOOK_SCOPES, 'User.Read', 'User.ReadBasic.All', 'People.Read'],
    ...['Chat.Create', 'Chat.Read', 'Chat.ReadWrite', 'ChatMessage.Send', 'Files.Read', 'Files.ReadWrite'],
  ],
};

/** Under the "Microsoft recommended user consent policy", these need an administrator. */
const FOR_ADMINISTRATORS = [...OUTLOOK_SCOPES, 'People.Read', 'Chat.Read', 'Chat.ReadWrite'];

/** Both hosts report errors in the same form, but with different texts. */
const refuse = (status: number, error: string, error_description: string): never => {
  throw new Refusal(status, error_description, { error, error_description });
};

/**
 * Returns the granted scopes under the names that the host uses. Google also adds them to the address to which the
 * browser returns.
 */
const namesOf = (host: CalendarHost, scopes: string[]) =>
  scopes.map((scope) => (host === 'google' && IDENTITY_SCOPES[scope]) || scope).join(' ');

const WORDS = {
  google: {
    cancelled: { error: 'access_denied' },
    badCode: 'Malformed auth code.',
    badVerifier: 'Invalid code verifier.',
    badClient: ['invalid_client', 'The OAuth client was not found.'],
    revoked: 'Token has been expired or revoked.',
    noAccess: { code: 401, message: 'Request had invalid authentication credentials.', status: 'UNAUTHENTICATED' },
    notGranted: {
      code: 403,
      message: 'Request had insufficient authentication scopes.',
      errors: [{ message: 'Insufficient Permission', domain: 'global', reason: 'insufficientPermissions' }],
      status: 'PERMISSION_DENIED',
    },
  },
  microsoft: {
    cancelled: {
      error: 'access_denied',
      error_subcode: 'cancel',
      error_description: 'AADSTS65004: User declined to consent to access the app.',
    },
    badCode: "AADSTS70000: The provided value for the 'code' parameter is not valid.",
    badVerifier: 'AADSTS501481: The Code_Verifier does not match the code_challenge.',
    badClient: ['unauthorized_client', 'AADSTS700016: Application was not found in the directory.'],
    revoked: 'AADSTS50173: The provided grant has expired due to it being revoked.',
    notAgreed: 'AADSTS65001: The user or administrator has not consented to use the application.',
    noAccess: { code: 'InvalidAuthenticationToken', message: 'Access token validation failure.' },
    notGranted: { code: 'ErrorAccessDenied', message: 'Access is denied. Check credentials and try again.' },
  },
} as const;

type Outside = { records: Records; folder: string; address: () => string; accessTokenSeconds: number };

/** Google and Microsoft in one: their sign-in pages, and behind them the calendars and the chats of Teams. */
export function calendarHostRoutes({ records, folder, address, accessTokenSeconds }: Outside): Route[] {
  type Code = {
    account: CalendarAccount;
    scopes: string[];
    redirect: string;
    challenge: string;
    until: number;
  };
  const codes = new Map<string, Code>();

  /** Finds an account. Somebody who signs in for the first time gets a calendar with sample events. */
  function accountOf(host: CalendarHost, email: string, name: string): CalendarAccount {
    const known = records.calendarAccounts.find((one) => one.host === host && one.email === email);
    if (known) return known;
    const account = { host, email, name: name || email, events: sampleEvents(host, email), grants: [] };
    records.calendarAccounts.push(account);
    return account;
  }

  /**
   * Reads the request with which the program has opened the browser. Only a receiver on this computer may get a code.
   */
  function readWish(host: CalendarHost, values: URLSearchParams) {
    const given = (name: string) => values.get(name) ?? '';
    const [clientId, redirect] = [given('client_id'), given('redirect_uri')];
    const scopes = given('scope').split(' ').filter(Boolean);
    if (clientId !== LOCAL_CLIENTS[host].id) throw new Refusal(400, 'This program is not known here.');
    if (!/^http:\/\/127\.0\.0\.1:\d+\/\w+\/callback$/.test(redirect)) {
      throw new Refusal(400, 'The sign-in would end at an address that does not belong to the program.');
    }
    if (given('response_type') !== 'code') throw new Refusal(400, 'Required parameter is missing: response_type');
    if (scopes.length === 0) throw new Refusal(400, 'Required parameter is missing: scope');
    const unknown = scopes.find((scope) => !KNOWN_SCOPES[host].includes(scope));
    if (unknown) throw new Refusal(400, `There is no such scope: ${unknown}`);
    return { redirect, scopes, state: given('state'), challenge: given('code_challenge') };
  }

  /**
   * Returns the scopes that users can select on the page. Google lets them choose, and selects none at first. Microsoft
   * only lets them accept all or none.
   */
  const chosenByUser = (host: CalendarHost, scopes: string[]) =>
    host === 'google' ? scopes.filter((scope) => !(scope in IDENTITY_SCOPES)) : [];

  const page = (host: CalendarHost, call: Call): Answer => {
    const { scopes } = readWish(host, call.url.searchParams);
    const boxes = chosenByUser(host, scopes).map(
      (scope) =>
        html`<label><input type="checkbox" name="scope" value="${scope}"> See the events on your calendar</label>`,
    );
    const shown = entryPage(
      `Sign in with ${NAMES[host]}`,
      `This page stands in for ${NAMES[host]}’s own. Tavlo wants to use your account there.`,
      html`<form method="post" action="${call.url.pathname}${call.url.search}">
        <label>Email<input name="email" type="email" required autofocus></label>
        <label>Your name<input name="name" autocomplete="name"></label>
        ${boxes}
        <button class="primary full" name="decision" value="allow">Allow</button>
        <button class="plain full" name="decision" value="deny" formnovalidate>Cancel</button></form>`,
    );
    const policy = "default-src 'none'; style-src 'unsafe-inline'; form-action 'self' http://127.0.0.1:*";
    return { headers: { 'Content-Security-Policy': policy }, html: renderPage(shown, '') };
  };

  async function decide(host: CalendarHost, call: Call): Promise<Answer> {
    const { redirect, scopes, state, challenge } = readWish(host, call.url.searchParams);
    const form = await formOfOwnPage(call);
    const goTo = (values: Record<string, string>): Answer => ({
      status: 303,
      headers: { Location: `${redirect}?${new URLSearchParams({ ...values, state })}` },
    });
    if (form.get('decision') !== 'allow') return goTo(WORDS[host].cancelled);
    const account = accountOf(host, (form.get('email') ?? '').trim().toLowerCase(), form.get('name') ?? '');
    if (account.agreesToLittle && scopes.some((scope) => FOR_ADMINISTRATORS.includes(scope))) {
      // This is the only way back from the page "Need admin approval". It gives no reason.
      return goTo({ error: 'access_denied', error_subcode: 'cancel' });
    }
    const leftOut = chosenByUser(host, scopes).filter((scope) => !form.getAll('scope').includes(scope));
    const granted = scopes.filter((scope) => !leftOut.includes(scope));
    const code = randomToken();
    codes.set(code, { account, scopes: granted, redirect, challenge, until: Date.now() + CODE_LIFETIME_MS });
    return goTo({
      code,
      ...(host === 'google' && { scope: namesOf(host, granted), authuser: '0', prompt: 'consent' }),
    });
  }

  /** Returns what the code was issued for. Each code works only once. */
  function redeemCode(host: CalendarHost, form: URLSearchParams): Code {
    const code = form.get('code') ?? '';
    const given = codes.get(code);
    codes.delete(code);
    if (!given || given.account.host !== host || given.until < Date.now()) {
      return refuse(400, 'invalid_grant', WORDS[host].badCode);
    }
    if (given.redirect !== form.get('redirect_uri')) refuse(400, 'redirect_uri_mismatch', 'Bad Request');
    const verifier = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url');
    if (verifier !== given.challenge) refuse(400, 'invalid_grant', WORDS[host].badVerifier);
    return given;
  }

  function grantOf(host: CalendarHost, holds: (grant: Grant) => boolean) {
    for (const account of records.calendarAccounts) {
      // Records of older versions don't contain the granted scopes.
      const grant = account.host === host ? account.grants.find((one) => one.scopes && holds(one)) : undefined;
      if (grant) return { account, grant };
    }
  }

  async function giveTokens(host: CalendarHost, call: Call): Promise<Answer> {
    const form = await call.form();
    const client = LOCAL_CLIENTS[host];
    if (form.get('client_id') !== client.id) refuse(401, ...(WORDS[host].badClient as readonly [string, string]));
    if ('secret' in client && !form.get('client_secret')) refuse(400, 'invalid_request', 'client_secret is missing.');
    if ('secret' in client && form.get('client_secret') !== client.secret)
      refuse(401, 'invalid_client', 'Unauthorized');

    const isNew = form.get('grant_type') === 'authorization_code';
    if (!isNew && form.get('grant_type') !== 'refresh_token')
      refuse(400, 'unsupported_grant_type', 'Invalid grant_type');
    if (isNew) {
      const { account, scopes } = redeemCode(host, form);
      const grant = { id: randomUUID(), clientId: client.id, refreshToken: '', scopes };
      account.grants.push(grant);
      return answerFor(host, account, grant, true);
    }
    const held = digest(form.get('refresh_token') ?? '');
    const known = grantOf(host, ({ refreshToken }) => refreshToken === held);
    if (!known) return refuse(400, 'invalid_grant', WORDS[host].revoked);
    const more = (form.get('scope') ?? '').split(' ').filter((scope) => scope && !known.grant.scopes.includes(scope));
    if (host === 'microsoft' && more.length > 0) refuse(400, 'invalid_grant', WORDS.microsoft.notAgreed);
    // Google's refresh token stays the same, Microsoft's is replaced each time.
    return answerFor(host, known.account, known.grant, host === 'microsoft');
  }

  function answerFor(host: CalendarHost, { email }: CalendarAccount, grant: Grant, getsRefreshToken: boolean): Answer {
    // Microsoft only issues a refresh token to programs that have asked for `offline_access`.
    const isLasting = host === 'google' || grant.scopes.includes('offline_access');
    const refreshToken = getsRefreshToken && isLasting ? randomToken() : '';
    if (refreshToken) grant.refreshToken = digest(refreshToken);
    records.save();
    const exp = Math.floor(Date.now() / 1000) + accessTokenSeconds;
    const scopes = grant.scopes.filter((scope) => scope !== 'offline_access');
    return {
      json: {
        token_type: 'Bearer',
        access_token: makeJwt({ sub: email, host, grant: grant.id, exp }, records.secret),
        expires_in: accessTokenSeconds,
        scope: namesOf(host, scopes),
        ...(refreshToken && { refresh_token: refreshToken }),
      },
    };
  }

  /** Answers requests whose token is still valid. If `scopes` aren't empty, the token needs one of them. */
  const withAccount =
    (
      host: CalendarHost,
      scopes: string[],
      answer: (account: CalendarAccount, call: Call) => Answer | Promise<Answer>,
    ) =>
    (call: Call): Answer | Promise<Answer> => {
      const claims = readJwt(call.header('authorization').replace(/^Bearer /, ''), records.secret);
      const known = grantOf(host, ({ id }) => id === claims?.grant);
      const { noAccess, notGranted } = WORDS[host];
      if (!known) throw new Refusal(401, noAccess.message, { error: noAccess });
      if (scopes.length > 0 && !scopes.some((scope) => known.grant.scopes.includes(scope))) {
        throw new Refusal(403, notGranted.message, { error: notGranted });
      }
      return answer(known.account, call);
    };

  const signIn = (host: CalendarHost, authorize: string, token: string): Route[] => [
    ['GET', authorize, (call) => page(host, call)],
    ['POST', authorize, (call) => decide(host, call)],
    ['POST', token, (call) => giveTokens(host, call)],
  ];

  return [
    ...signIn('google', '/o/oauth2/v2/auth', '/token'),
    [
      'GET',
      '/oauth2/v2/userinfo',
      withAccount('google', ['email'], ({ email, name }) => ({
        json: { id: digest(email), email, verified_email: true, name },
      })),
    ],
    ['GET', '/calendar/v3/calendars/primary/events', withAccount('google', GOOGLE_CALENDAR_SCOPES, listGoogleEvents)],
    ['GET', '/calendar/v3/calendars/primary/events/:id', withAccount('google', GOOGLE_CALENDAR_SCOPES, getGoogleEvent)],
    ...signIn('microsoft', '/:tenant/oauth2/v2.0/authorize', '/:tenant/oauth2/v2.0/token'),
    [
      'GET',
      '/v1.0/me',
      withAccount('microsoft', ['User.Read'], (account) => ({
        json: {
          id: microsoftId(account),
          displayName: account.name,
          mail: null,
          userPrincipalName: account.email,
        },
      })),
    ],
    ['GET', '/v1.0/me/calendarView', withAccount('microsoft', OUTLOOK_SCOPES, listOutlookEvents)],
    ...teamsRoutes({ folder, address, withAccount: (answer, scopes = []) => withAccount('microsoft', scopes, answer) }),
  ];
}
