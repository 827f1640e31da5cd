import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { resourcesFolder } from '../../core/folders';
import { consoleStyle } from './console-style';
import { html, Markup } from './markup';
import type { Connection, Mail, Organisation, Person } from './records';

/** Where a sign-in leads: back to the program, or to another page of the console. */
export type Onward = { appRedirect: string; next: string };

function picture(...path: string[]): Markup {
  try {
    return new Markup(readFileSync(join(resourcesFolder, 'icons', ...path), 'utf8'));
  } catch {
    return new Markup('');
  }
}

const brand = () => html`<a class="brand" href="/">${picture('murri-logo.svg')}<span>Tavlo</span></a>`;

export type Page = { title: string; body: Markup; script?: string };

/** Renders the whole document. Scripts only run with the nonce of this answer. */
export function renderPage({ title, body, script }: Page, nonce: string): string {
  return html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title} — Tavlo</title>
<style>${new Markup(consoleStyle)}</style>
</head>
<body>${body}${script && html`<script nonce="${nonce}">${new Markup(script)}</script>`}</body>
</html>`.text;
}

export function entryPage(title: string, intro: string, content: Markup, error = '', foot: Markup | null = null): Page {
  return {
    title,
    body: html`<div class="entry"><main class="card">${brand()}
      <h1>${title}</h1><p class="quiet">${intro}</p>
      ${error && html`<p class="error" role="alert">${error}</p>`}${content}
      ${foot && html`<footer class="small quiet">${foot}</footer>`}</main></div>`,
  };
}

function innerPage(title: string, person: Person, current: string, content: Markup, script?: string): Page {
  const link = (path: string, name: string) =>
    html`<a href="${path}" ${path === current && new Markup('aria-current="page"')}>${name}</a>`;
  return {
    title,
    body: html`<header class="bar">${brand()}
      <nav>${link('/', 'Home')}${link('/account/profile', 'Account')}${link('/inbox', 'Inbox')}</nav>
      <form method="post" action="/logout"><button class="plain">Sign out ${person.email}</button></form></header>
      <main class="wide">${content}</main>`,
    ...(script ? { script } : {}),
  };
}

const hidden = ({ appRedirect, next }: Onward) =>
  html`<input type="hidden" name="app_redirect" value="${appRedirect}"><input type="hidden" name="next" value="${next}">`;

function withOnward(path: string, { appRedirect, next }: Onward): string {
  const query = new URLSearchParams({ ...(appRedirect && { app_redirect: appRedirect }), ...(next && { next }) });
  return query.size ? `${path}?${query}` : path;
}

const googleButton = (onward: Onward) => html`<div class="or">or</div>
  <a class="button full" href="${withOnward('/google', onward)}">${picture('services', 'google.svg')} Continue with Google</a>`;

export function loginPage(onward: Onward, email = '', error = ''): Page {
  return entryPage(
    'Sign in',
    onward.appRedirect ? 'Afterwards you go straight back to the app.' : 'Good to see you again.',
    html`<form method="post" action="/login">${hidden(onward)}
      <label>Email<input name="email" type="email" autocomplete="username" required value="${email}" autofocus></label>
      <label>Password<input name="password" type="password" autocomplete="current-password" required></label>
      <button class="primary full">Sign in</button></form>${googleButton(onward)}`,
    error,
    html`New to Tavlo? <a href="${withOnward('/signup', onward)}">Create an account</a>`,
  );
}

const birthFields = (month: number | null, year: number | null) => html`<div class="pair">
  <label>Birth month<input name="birthMonth" type="number" min="1" max="12" placeholder="1–12" value="${month}"></label>
  <label>Birth year<input name="birthYear" type="number" min="1901" max="2100" placeholder="Year" value="${year}"></label></div>`;

type SignUpForm = { email?: string; fullName?: string; referral?: string };

export function signUpPage(onward: Onward, { email, fullName, referral }: SignUpForm = {}, error = ''): Page {
  return entryPage(
    'Create your account',
    'Your recordings stay on your computer; Tavlo AI gets their transcripts and your notes, to write summaries and to answer your questions. The account keeps your settings, workspaces and shared links.',
    html`<form method="post" action="/signup">${hidden(onward)}<input type="hidden" name="referral" value="${referral}">
      <label>Your name<input name="fullName" autocomplete="name" required value="${fullName}" autofocus></label>
      <label>Email<input name="email" type="email" autocomplete="username" required value="${email}"></label>
      <label>Password<input name="password" type="password" autocomplete="new-password" minlength="8" required></label>
      ${birthFields(null, null)}<p class="quiet">Optional. Only adults see ads.</p>
      <button class="primary full">Create account</button></form>${googleButton(onward)}`,
    error,
    html`Already have an account? <a href="${withOnward('/login', onward)}">Sign in</a>`,
  );
}

export function secondFactorPage(pending: string, error = ''): Page {
  return entryPage(
    'Enter your code',
    'Open your authenticator app and type the six digits it shows for Tavlo.',
    html`<form method="post" action="/second-factor"><input type="hidden" name="pending" value="${pending}">
      <label>Code<input class="code" name="code" inputmode="numeric" autocomplete="one-time-code" maxlength="7" required autofocus></label>
      <button class="primary full">Continue</button></form>`,
    error,
    html`<a href="/login">Start again</a>`,
  );
}

export function googlePage(onward: Onward, error = ''): Page {
  return entryPage(
    'Continue with Google',
    'This page stands in for Google’s own, which the local services cannot reach. Say who you are there.',
    html`<form method="post" action="/google">${hidden(onward)}
      <label>Google address<input name="email" type="email" required autofocus></label>
      <label>Name<input name="fullName" autocomplete="name"></label>
      <button class="primary full">Continue</button></form>`,
    error,
    html`<a href="${withOnward('/login', onward)}">Use a password instead</a>`,
  );
}

export function messagePage(title: string, message: string, link?: { href: string; text: string }): Page {
  return entryPage(
    title,
    message,
    html`${link && html`<a class="button primary full" href="${link.href}">${link.text}</a>`}`,
  );
}

export const adsPage = (): Page =>
  messagePage(
    'Why this ad?',
    'Ads pay for Tavlo. Each is chosen for the place where it appears. Only with “Personalised ads” in Settings → Miscellaneous does Tavlo also say in a few words what your latest recordings are about.',
  );

/** The app reads the newest version from this page. */
export const downloadPage = (version: string): Page =>
  entryPage(
    'Download Tavlo',
    'The newest version is the one in this checkout.',
    html`<p class="download-hero-meta">v${version}</p>`,
  );

/**
 * The program opens the console signed in. It passes its token after the `#`, which browsers never send to a server.
 */
const ADOPT_SESSION = `
const given = new URLSearchParams(location.hash.slice(1)).get('access_token');
if (given) {
  history.replaceState(null, '', '/');
  fetch('/session', { method: 'POST', headers: { Authorization: 'Bearer ' + given } }).finally(() => location.replace('/'));
}`;

const SHOW_PRESENCE = `
const presence = document.getElementById('presence');
const app = 'http://127.0.0.1:4351';
fetch(app + '/status').then((answer) => { presence.hidden = !answer.ok; }, () => {});
presence.querySelector('button').addEventListener('click', () => fetch(app + '/open', { method: 'POST' }).catch(() => {}));`;

export const arrivingPage = (): Page => ({
  ...entryPage('One moment', 'Signing you in…', html``),
  script: `${ADOPT_SESSION} else location.replace('/login');`,
});

const initials = (text: string) => (text.trim()[0] ?? '?').toUpperCase();
const nameOf = (person: Person) => person.fullName || person.email;

export function homePage(person: Person, organisations: Organisation[], referralLink: string): Page {
  const row = ({ id, name, type, members }: Organisation) => html`<li><span class="face">${initials(name)}</span>
    <span class="grow"><a href="/workspaces/${id}"><strong>${name}</strong></a><br>
      <span class="quiet small">${members.length === 1 ? 'Only you' : `${members.length} members`}</span></span>
    <span class="pill">${type}</span></li>`;
  return innerPage(
    'Home',
    person,
    '/',
    html`<h1>Hello, ${nameOf(person).split(' ')[0]}</h1>
      <p class="quiet">Your account, your workspaces and the people you work with.</p>
      <section class="card presence" id="presence" hidden><span class="lamp"></span>
        <span class="grow" style="flex:1">Tavlo is running on this computer.</span><button class="primary">Open Tavlo</button></section>
      <div class="columns">
        <section class="card"><h2>Workspaces</h2><ul class="rows">${organisations.map(row)}</ul></section>
        <div><section class="card"><h2>New team workspace</h2>
          <form method="post" action="/workspaces" class="inline">
            <label>Name<input name="name" maxlength="80" required></label><button class="primary">Create</button></form></section>
          <section class="card" style="margin-top:1.25rem"><h2>Your referral link</h2>
            <p class="quiet small">Share it with people you know.</p><code class="key">${referralLink}</code></section></div>
      </div>`,
    `${ADOPT_SESSION}${SHOW_PRESENCE}`,
  );
}

export function profilePage(person: Person, newSecret = '', message: { error?: string; done?: string } = {}): Page {
  const factor = person.secondFactor;
  const account = encodeURIComponent(person.email);
  const codeField = html`<label>Code from the app<input class="code" name="code" inputmode="numeric" autocomplete="one-time-code" maxlength="7" required></label>`;
  return innerPage(
    'Account',
    person,
    '/account/profile',
    html`<h1>Account</h1><p class="quiet">${person.email}</p>
      ${message.error && html`<p class="error" role="alert">${message.error}</p>`}
      ${message.done && html`<p class="done" role="status">${message.done}</p>`}
      <div class="columns">
        <section class="card"><h2>Profile</h2><form method="post" action="/account/profile">
          <label>Your name<input name="fullName" autocomplete="name" value="${person.fullName}"></label>
          ${birthFields(person.birthMonth, person.birthYear)}<button class="primary">Save</button></form></section>
        <section class="card"><h2>Authenticator app</h2>
          ${
            factor?.confirmed
              ? html`<p>A code from your app is asked at every sign-in.</p>
                <form method="post" action="/account/second-factor/remove">${codeField}<button>Turn off</button></form>`
              : newSecret
                ? html`<p>Add this key to your authenticator app, then enter the code it shows.</p>
                  <code class="key">${newSecret.match(/.{1,4}/g)?.join(' ')}</code>
                  <p class="small"><a href="otpauth://totp/Tavlo:${account}?secret=${newSecret}&issuer=Tavlo">Open in an app on this device</a></p>
                  <form method="post" action="/account/second-factor/confirm">${codeField}<button class="primary">Turn on</button></form>`
                : html`<p class="quiet">Protect your account with a code from your phone as well as your password.</p>
                  <form method="post" action="/account/second-factor"><button class="primary">Set up</button></form>`
          }</section>
      </div>`,
  );
}

/** The settings that a workspace can share with its members, for each service that it can connect. */
export const CONNECTION_FIELDS: Record<string, { title: string; fields: Record<string, string> }> = {
  slack: { title: 'Slack', fields: { clientId: 'Client ID' } },
  google_calendar: { title: 'Google Calendar', fields: { clientId: 'Client ID' } },
  outlook_calendar: { title: 'Outlook Calendar', fields: { clientId: 'Client ID' } },
  openai: { title: 'OpenAI', fields: { apiBase: 'API address', model: 'Model' } },
  claude: { title: 'Claude', fields: { apiBase: 'API address', model: 'Model' } },
  s3: {
    title: 'S3 storage',
    fields: { endpoint: 'Endpoint', region: 'Region', bucket: 'Bucket', accessKey: 'Access key' },
  },
};

type MemberRow = { person: Person; role: string };

export function workspacePage(
  person: Person,
  organisation: Organisation,
  members: MemberRow[],
  mayManage: boolean,
  error = '',
): Page {
  const connection = (provider: string): Connection | undefined =>
    organisation.connections.find((one) => one.provider === provider);
  const connections = Object.entries(CONNECTION_FIELDS).map(
    ([provider, { title, fields }]) => html`<details><summary>${title}
      ${connection(provider) && html`<span class="pill">connected</span>`}</summary>
      <form method="post" action="/workspaces/${organisation.id}/connections">
        <input type="hidden" name="provider" value="${provider}">
        ${Object.entries(fields).map(
          ([name, label]) =>
            html`<label>${label}<input name="${name}" value="${connection(provider)?.config[name]}"></label>`,
        )}<button>Save</button></form></details>`,
  );
  return innerPage(
    organisation.name,
    person,
    '',
    html`<h1>${organisation.name}</h1>
      <p class="quiet">${organisation.type === 'team' ? 'Team workspace' : 'Your personal workspace'}</p>
      ${error && html`<p class="error" role="alert">${error}</p>`}
      <section class="card"><h2>Members</h2><ul class="rows">
        ${members.map(
          ({ person: member, role }) => html`<li><span class="face">${initials(nameOf(member))}</span>
            <span class="grow"><strong>${nameOf(member)}</strong><br><span class="quiet small">${member.email}</span></span>
            <span class="pill">${role}</span></li>`,
        )}
        ${organisation.invites.map(
          ({ email }) =>
            html`<li><span class="face">…</span><span class="grow">${email}</span><span class="pill">invited</span></li>`,
        )}</ul>
        ${
          organisation.type === 'team' &&
          html`<form method="post" action="/workspaces/${organisation.id}/invites" class="inline" style="margin-top:1rem">
            <label>Invite by email<input name="email" type="email" required></label><button class="primary">Invite</button></form>`
        }</section>
      ${
        mayManage &&
        html`<section class="card"><h2>Connections</h2>
          <p class="quiet small">Members get these settings in their app. Secrets stay out of them.</p>${connections}</section>`
      }`,
  );
}

export function invitePage(
  token: string,
  organisation: Organisation,
  inviter: string,
  email: string,
  viewer: Person | null,
): Page {
  const next = `/invite/${token}`;
  const onward = { appRedirect: '', next };
  const body =
    viewer?.email === email
      ? html`<form method="post" action="${next}"><button class="primary full">Join ${organisation.name}</button></form>`
      : html`<a class="button primary full" href="${withOnward('/signup', onward)}&email=${encodeURIComponent(email)}">Create an account</a>
        <p></p><a class="button full" href="${withOnward('/login', onward)}">Sign in as ${email}</a>`;
  return entryPage(`Join ${organisation.name}`, `${inviter} invites ${email} to work together on Tavlo.`, body);
}

export function inboxPage(mails: Mail[]): Page {
  return {
    title: 'Inbox',
    body: html`<header class="bar">${brand()}<nav><a href="/">Home</a><a href="/inbox" aria-current="page">Inbox</a></nav></header>
      <main class="wide"><h1>Inbox</h1>
      <p class="quiet">Nothing leaves this computer: what would be sent by e-mail appears here, for every address.</p>
      ${mails.length === 0 && html`<section class="card quiet">No messages yet.</section>`}
      ${mails.toReversed().map(
        ({ to, subject, text, link, code, at }) => html`<article class="card">
          <p class="quiet small">To ${to} · <time datetime="${at}">${at.slice(0, 16).replace('T', ' ')} UTC</time></p>
          <h2>${subject}</h2><p>${text}</p>${code && html`<p class="digits">${code}</p>`}
          ${link && html`<a class="button primary" href="${link}">Open</a>`}</article>`,
      )}</main>`,
  };
}

export function watchPage(title: string, videoUrl: string, transcript: string, until: string): Page {
  return {
    title,
    body: html`<header class="bar">${brand()}</header><main class="wide"><h1>${title}</h1>
      <p class="quiet">Available until ${until.slice(0, 10)}</p>
      ${videoUrl && html`<video controls src="${videoUrl}"></video>`}
      ${transcript && html`<section class="card"><h2>Transcript</h2><pre>${transcript}</pre></section>`}
      ${!videoUrl && !transcript && html`<section class="card">This recording lies in its owner’s storage and cannot be shown here.</section>`}
      </main>`,
  };
}
