import { randomUUID } from 'node:crypto';
import { appVersion } from '../../core/version';
import { ageStatusOf, type Handoffs, readBirth } from './account-api';
import {
  adsPage,
  arrivingPage,
  CONNECTION_FIELDS,
  downloadPage,
  googlePage,
  homePage,
  inboxPage,
  invitePage,
  loginPage,
  messagePage,
  type Onward,
  type Page,
  profilePage,
  renderPage,
  secondFactorPage,
  signUpPage,
  watchPage,
  workspacePage,
} from './console-pages';
import { digest, factorCodeMatches, newFactorSecret, passwordMatches, randomToken } from './credentials';
import { type Answer, type Call, formOfOwnPage, Refusal, type Route } from './http';
import type { ObjectStorage } from './object-storage';
import type { Organisation, Person, Records } from './records';
import type { Sessions } from './sessions';

const COOKIE = 'tavlo_console';
const FACTOR_WAIT_MS = 10 * 60_000;
const FACTOR_ATTEMPTS = 5;

type Outside = {
  records: Records;
  sessions: Sessions;
  storage: ObjectStorage;
  handoffs: Handoffs;
  address: () => string;
};

/**
 * Reads where a sign-in leads. Only the program's receiver on this computer may get one, because any other address
 * could belong to anybody.
 */
function readOnward(values: URLSearchParams): Onward {
  const appRedirect = values.get('app_redirect') ?? '';
  const next = values.get('next') ?? '';
  return {
    appRedirect: /^http:\/\/127\.0\.0\.1:\d+\/auth\/callback$/.test(appRedirect) ? appRedirect : '',
    next: /^\/(?![/\\])/.test(next) ? next : '',
  };
}

/** The pages on which people sign up, sign in and manage their account and workspaces. */
export function webConsoleRoutes({ records, sessions, storage, handoffs, address }: Outside): Route[] {
  const waitingForFactor = new Map<string, { personId: string; onward: Onward; until: number; attempts: number }>();

  function show(page: Page, status = 200, headers: Answer['headers'] = {}): Answer {
    const nonce = randomToken(12);
    const policy = [
      "default-src 'none'",
      "style-src 'unsafe-inline'",
      `script-src 'nonce-${nonce}'`,
      "img-src 'self' data: https:",
      'media-src http://127.0.0.1:*',
      "connect-src 'self' http://127.0.0.1:4351",
      // After a completed sign-in, the form redirects to the program's receiver.
      "form-action 'self' http://127.0.0.1:*",
      "frame-ancestors 'none'",
      "base-uri 'none'",
    ].join('; ');
    const safety = { 'Content-Security-Policy': policy, 'Referrer-Policy': 'same-origin', 'X-Frame-Options': 'DENY' };
    return { status, headers: { ...safety, ...headers }, html: renderPage(page, nonce) };
  }

  const goTo = (location: string, headers: Answer['headers'] = {}): Answer => ({
    status: 303,
    headers: { Location: location, 'Referrer-Policy': 'no-referrer', ...headers },
  });

  const cookie = (value: string, ageSeconds: number) =>
    `${COOKIE}=${value}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${ageSeconds}`;

  function loginOf(call: Call) {
    const token = call.cookie(COOKIE);
    return token
      ? records.logins.find((login) => login.kind === 'console' && login.token === digest(token))
      : undefined;
  }

  const viewerOf = (call: Call): Person | null => records.personById(loginOf(call)?.personId ?? '') ?? null;

  function signInBrowser(person: Person) {
    return { 'Set-Cookie': cookie(records.startLogin(person, 'console').token, 30 * 24 * 60 * 60) };
  }

  function finish(person: Person, { appRedirect, next }: Onward): Answer {
    const headers = signInBrowser(person);
    if (!appRedirect) return goTo(next || '/', headers);
    return goTo(`${appRedirect}?${new URLSearchParams({ handoff: handoffs.issue(person) })}`, headers);
  }

  /** Creates a page for people who are signed in. Others sign in first, and then return to it. */
  const inside =
    (answer: (person: Person, call: Call) => Answer | Promise<Answer>) =>
    (call: Call): Answer | Promise<Answer> => {
      const person = viewerOf(call);
      if (person) return answer(person, call);
      return goTo(`/login?${new URLSearchParams({ next: call.method === 'GET' ? call.url.pathname : '/' })}`);
    };

  const form =
    (answer: (values: URLSearchParams, call: Call) => Answer | Promise<Answer>) =>
    async (call: Call): Promise<Answer> =>
      answer(await formOfOwnPage(call), call);

  const entryRoutes: Route[] = [
    [
      'GET',
      '/login',
      (call) => {
        const fresh = call.url.searchParams.get('fresh') === '1';
        const onward = readOnward(call.url.searchParams);
        // "Add account" lets the user choose who signs in, so it must not use the existing sign-in.
        if (!fresh && !onward.appRedirect && viewerOf(call)) return goTo(onward.next || '/');
        return show(loginPage(onward), 200, fresh ? { 'Set-Cookie': cookie('', 0) } : {});
      },
    ],
    [
      'POST',
      '/login',
      form(async (values) => {
        const onward = readOnward(values);
        const email = values.get('email') ?? '';
        const person = records.personByEmail(email);
        if (!(await passwordMatches(values.get('password') ?? '', person?.password ?? null)) || !person) {
          return show(loginPage(onward, email, 'The e-mail address or the password is not right.'), 401);
        }
        if (!person.secondFactor?.confirmed) return finish(person, onward);
        const pending = randomToken();
        waitingForFactor.set(pending, { personId: person.id, onward, until: Date.now() + FACTOR_WAIT_MS, attempts: 0 });
        return show(secondFactorPage(pending));
      }),
    ],
    [
      'POST',
      '/second-factor',
      form((values) => {
        const pending = values.get('pending') ?? '';
        const waiting = waitingForFactor.get(pending);
        const person = records.personById(waiting?.personId ?? '');
        if (!waiting || !person?.secondFactor || waiting.until < Date.now() || waiting.attempts >= FACTOR_ATTEMPTS) {
          waitingForFactor.delete(pending);
          return show(loginPage(waiting?.onward ?? readOnward(values), '', 'That took too long. Sign in again.'), 401);
        }
        waiting.attempts += 1;
        if (!factorCodeMatches(person.secondFactor.secret, values.get('code') ?? '')) {
          return show(secondFactorPage(pending, 'This code is not right. Try the next one.'), 401);
        }
        waitingForFactor.delete(pending);
        return finish(person, waiting.onward);
      }),
    ],
    [
      'GET',
      '/signup',
      (call) => {
        const values = call.url.searchParams;
        const given = { email: values.get('email') ?? '', referral: values.get('referral') ?? '' };
        return show(signUpPage(readOnward(values), given));
      },
    ],
    [
      'POST',
      '/signup',
      form(async (values) => {
        const given = {
          email: values.get('email') ?? '',
          fullName: values.get('fullName') ?? '',
          referral: values.get('referral') ?? '',
        };
        try {
          const birth = readBirth(values.get('birthMonth') || null, values.get('birthYear') || null);
          const person = await records.addPerson({ ...given, ...birth, password: values.get('password') ?? '' });
          return finish(person, readOnward(values));
        } catch (error) {
          if (!(error instanceof Refusal)) throw error;
          return show(signUpPage(readOnward(values), given, error.message), error.status);
        }
      }),
    ],
    ['GET', '/r/:code', (call) => goTo(`/signup?${new URLSearchParams({ referral: call.params.code ?? '' })}`)],
    ['GET', '/google', (call) => show(googlePage(readOnward(call.url.searchParams)))],
    [
      'POST',
      '/google',
      form(async (values) => {
        const onward = readOnward(values);
        const email = values.get('email') ?? '';
        const known = records.personByEmail(email);
        // Nobody has to prove anything on the page that replaces Google's, so it must not open accounts that have a
        // password.
        if (known?.password) {
          return show(googlePage(onward, 'This account has a password. Sign in with that instead.'), 409);
        }
        try {
          return finish(known ?? (await records.addPerson({ email, fullName: values.get('fullName') ?? '' })), onward);
        } catch (error) {
          if (!(error instanceof Refusal)) throw error;
          return show(googlePage(onward, error.message), error.status);
        }
      }),
    ],
    [
      // The program opens the console with its own sign-in. It doesn't send its refresh token, because that works only
      // once.
      'POST',
      '/session',
      (call) => ({ status: 204, headers: signInBrowser(sessions.bearer(call).person) }),
    ],
    [
      'POST',
      '/logout',
      form((_values, call) => {
        const login = loginOf(call);
        if (login) records.endLogin(login.id);
        return goTo('/login', { 'Set-Cookie': cookie('', 0) });
      }),
    ],
  ];

  const accountRoutes: Route[] = [
    [
      'GET',
      '/',
      (call) => {
        const person = viewerOf(call);
        if (!person) return show(arrivingPage());
        return show(homePage(person, records.organisationsOf(person), `${address()}/r/${person.referralCode}`));
      },
    ],
    ['GET', '/account/profile', inside((person) => show(profilePage(person)))],
    [
      'POST',
      '/account/profile',
      inside((person, call) =>
        form((values) => {
          person.fullName = (values.get('fullName') ?? '').trim().slice(0, 120);
          Object.assign(person, readBirth(values.get('birthMonth') || null, values.get('birthYear') || null));
          records.save();
          const done =
            ageStatusOf(person) === 'unknown' ? 'Saved. Your birth month and year are still open.' : 'Saved.';
          return show(profilePage(person, '', { done }));
        })(call),
      ),
    ],
    [
      'POST',
      '/account/second-factor',
      inside((person, call) =>
        form(() => {
          if (person.secondFactor?.confirmed) return goTo('/account/profile');
          person.secondFactor = { id: randomUUID(), secret: newFactorSecret(), confirmed: false };
          records.save();
          return show(profilePage(person, person.secondFactor.secret));
        })(call),
      ),
    ],
    [
      'POST',
      '/account/second-factor/:step',
      inside((person, call) =>
        form((values) => {
          const factor = person.secondFactor;
          if (!factor) return goTo('/account/profile');
          if (!factorCodeMatches(factor.secret, values.get('code') ?? '')) {
            const error = 'This code is not right. Try the next one.';
            return show(profilePage(person, factor.confirmed ? '' : factor.secret, { error }), 401);
          }
          person.secondFactor = call.params.step === 'remove' ? null : { ...factor, confirmed: true };
          records.save();
          return show(profilePage(person, '', { done: 'Saved.' }));
        })(call),
      ),
    ],
  ];

  function showWorkspace(person: Person, organisation: Organisation, error = ''): Answer {
    const members = organisation.members.flatMap(({ personId, role }) => {
      const member = records.personById(personId);
      return member ? [{ person: member, role }] : [];
    });
    const mayManage = members.some((member) => member.person === person && member.role !== 'member');
    return show(workspacePage(person, organisation, members, mayManage, error), error ? 422 : 200);
  }

  const workspaceRoutes: Route[] = [
    [
      'POST',
      '/workspaces',
      inside((person, call) =>
        form((values) => {
          const name = (values.get('name') ?? '').trim().slice(0, 80);
          return name ? goTo(`/workspaces/${records.addOrganisation(name, 'team', person).id}`) : goTo('/');
        })(call),
      ),
    ],
    [
      'GET',
      '/workspaces/:id',
      inside((person, call) => showWorkspace(person, records.organisationFor(person, call.params.id ?? ''))),
    ],
    [
      'POST',
      '/workspaces/:id/invites',
      inside((person, call) =>
        form((values) => {
          const organisation = records.organisationFor(person, call.params.id ?? '');
          try {
            records.invite(organisation, person, values.get('email') ?? '', 'member', address());
            return goTo(`/workspaces/${organisation.id}`);
          } catch (error) {
            if (!(error instanceof Refusal)) throw error;
            return showWorkspace(person, organisation, error.message);
          }
        })(call),
      ),
    ],
    [
      'POST',
      '/workspaces/:id/connections',
      inside((person, call) =>
        form((values) => {
          const organisation = records.organisationFor(person, call.params.id ?? '');
          const role = organisation.members.find(({ personId }) => personId === person.id)?.role;
          if (role === 'member') throw new Refusal(403, 'Only owners and admins change the connections.');
          const provider = values.get('provider') ?? '';
          const fields = Object.keys(CONNECTION_FIELDS[provider]?.fields ?? {});
          const filled = fields.map((name) => [name, (values.get(name) ?? '').trim()]).filter(([, value]) => value);
          organisation.connections = organisation.connections.filter((one) => one.provider !== provider);
          if (filled.length) {
            const config = Object.fromEntries(filled);
            organisation.connections.push({ provider, status: 'active', config, secretSet: false });
          }
          records.save();
          return goTo(`/workspaces/${organisation.id}`);
        })(call),
      ),
    ],
  ];

  function findInvite(token = '') {
    for (const organisation of records.organisations) {
      const invite = organisation.invites.find((open) => open.token === token);
      if (invite) return { organisation, invite };
    }
    return null;
  }

  const openRoutes: Route[] = [
    [
      'GET',
      '/invite/:token',
      (call) => {
        const found = findInvite(call.params.token);
        if (!found) return show(messagePage('This invitation is over', 'It was used already, or taken back.'), 404);
        const inviter = records.personById(found.invite.invitedBy);
        const name = inviter?.fullName || inviter?.email || 'Somebody';
        return show(invitePage(found.invite.token, found.organisation, name, found.invite.email, viewerOf(call)));
      },
    ],
    [
      'POST',
      '/invite/:token',
      inside((person, call) =>
        form(() => {
          const found = findInvite(call.params.token);
          if (!found || found.invite.email !== person.email)
            throw new Refusal(403, 'This invitation is for somebody else.');
          const { organisation, invite } = found;
          organisation.invites = organisation.invites.filter((open) => open !== invite);
          organisation.members.push({ personId: person.id, role: invite.role });
          records.save();
          return goTo(`/workspaces/${organisation.id}`);
        })(call),
      ),
    ],
    ['GET', '/inbox', () => show(inboxPage(records.mails))],
    [
      'GET',
      '/watch/:id',
      (call) => {
        const share = records.shares.find(({ id }) => id === call.params.id);
        if (!share || Date.parse(share.expiresAt) < Date.now()) {
          return show(
            messagePage('This recording is no longer shared', 'The link has run out, or was taken back.'),
            404,
          );
        }
        const viewer = viewerOf(call);
        const invited = viewer && (share.viewerEmails.includes(viewer.email) || viewer.id === share.personId);
        if (share.access === 'users' && !invited) {
          const link = {
            href: `/login?${new URLSearchParams({ next: call.url.pathname, fresh: '1' })}`,
            text: 'Sign in',
          };
          return show(messagePage('Who is watching?', 'This recording is shared with certain people only.', link), 403);
        }
        const video = share.videoKey && storage.has(share.videoKey) ? storage.sign('get', share.videoKey) : '';
        return show(watchPage(share.title, video, storage.readText(share.transcriptKey ?? ''), share.expiresAt));
      },
    ],
  ];

  const standInPage = (title: string) => () =>
    show(messagePage(title, 'This page stands in for the one on Tavlo’s website, which lies outside this computer.'));
  const siteRoutes: Route[] = [
    ['GET', '/download/', () => show(downloadPage(appVersion()))],
    ['GET', '/changelog/', standInPage('Changelog')],
    ['GET', '/privacy/', standInPage('Privacy')],
    ['GET', '/terms/', standInPage('Terms')],
    ['GET', '/terms/personalised-ads', () => show(adsPage())],
    ['GET', '/referral-terms/', standInPage('Terms of the referral link')],
  ];

  return [...entryRoutes, ...accountRoutes, ...workspaceRoutes, ...openRoutes, ...siteRoutes];
}
