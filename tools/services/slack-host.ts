/**
 * A small version of Slack. It follows Slack's pages "Using PKCE", "Using token rotation", "App distribution",
 * "Pagination" and "Working with files", and the reference of the methods below. Anything that isn't described there is
 * refused.
 */

import { createHash } from 'node:crypto';
import { mkdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { entryPage, renderPage } from './console-pages';
import { digest, randomToken } from './credentials';
import { type Answer, type Call, fileAnswer, formOfOwnPage, Refusal, type Route } from './http';
import { html } from './markup';
import { receiveFile } from './object-storage';
import type { Records } from './records';
import type { SlackMember } from './slack-workspace';

/** The client id under which Slack knows the program here. */
export const LOCAL_SLACK_CLIENT = '1000000000001.1000000000002';

const CODE_LIFETIME_MS = 10 * 60_000;
/** Tokens expire, because the program uses token rotation, as in Slack's own example of an app with PKCE. */
const TOKEN_LIFETIME_SECONDS = 12 * 60 * 60;
const LARGEST_PAGE = 1000;
const LARGEST_FILE = 1024 ** 3;
/** Slack reports errors with status 200. */
const refuse = (error: string, more = {}): never => {
  throw new Refusal(200, error, { ok: false, error, ...more });
};

type Outside = { records: Records; folder: string; address: () => string };

/**
 * Slack's sign-in page, the part of its Web API with which recordings are sent, and a page that shows what has arrived.
 */
export function slackRoutes({ records, folder, address }: Outside): Route[] {
  const files = join(folder, 'slack-files');
  mkdirSync(files, { recursive: true, mode: 0o700 });
  const fileOf = (id: string) => join(files, digest(id));
  const { slack } = records;
  const codes = new Map<
    string,
    { userId: string; redirect: string; challenge: string; scope: string; until: number }
  >();
  const uploads = new Map<string, { id: string; name: string; length: number; userId: string }>();

  // --- Signing in ---------------------------------------------------------------------------------------------------

  function readWish(values: URLSearchParams) {
    const given = (name: string) => values.get(name) ?? '';
    if (given('client_id') !== LOCAL_SLACK_CLIENT) throw new Refusal(400, 'This program is not known here.');
    // Slack only accepts `https` addresses from apps that are distributed to other companies. The local address is for
    // apps that a company has registered itself.
    if (!/^(https:\/\/[^/]+\/.+|http:\/\/127\.0\.0\.1:\d+\/slack\/callback)$/.test(given('redirect_uri'))) {
      throw new Refusal(400, 'The sign-in would end at an address that does not belong to the program.');
    }
    if (!given('code_challenge') || given('code_challenge_method') !== 'S256') {
      throw new Refusal(400, 'invalid_code_challenge');
    }
    return {
      redirect: given('redirect_uri'),
      state: given('state'),
      challenge: given('code_challenge'),
      scope: given('scope'),
    };
  }

  function signInPage(call: Call): Answer {
    readWish(call.url.searchParams);
    const shown = entryPage(
      `Sign in to ${slack.team}`,
      'This page stands in for Slack’s own. Tavlo wants to send recordings as you.',
      html`<form method="post" action="${call.url.pathname}${call.url.search}">
        <label>Email<input name="email" type="email" required autofocus></label>
        <label>Your name<input name="name" autocomplete="name"></label>
        <button class="primary full" name="decision" value="allow">Allow</button>
        <button class="full" name="decision" value="deny" formnovalidate>Cancel</button></form>`,
    );
    const policy = "default-src 'none'; style-src 'unsafe-inline'; form-action 'self' http://127.0.0.1:*";
    return { headers: { 'Content-Security-Policy': policy }, html: renderPage(shown, '') };
  }

  function memberWith(email: string, name: string): SlackMember {
    const known = slack.members.find(({ profile }) => profile.email === email);
    if (known) return known;
    const added = {
      id: `U${digest(email).slice(0, 8).toUpperCase()}`,
      name: email.split('@')[0] ?? '',
      real_name: name || email,
      profile: { display_name: name, email },
    };
    slack.members.push(added);
    return added;
  }

  async function decide(call: Call): Promise<Answer> {
    const { redirect, state, challenge, scope } = readWish(call.url.searchParams);
    const form = await formOfOwnPage(call);
    const goTo = (values: Record<string, string>): Answer => ({
      status: 303,
      headers: { Location: `${redirect}?${new URLSearchParams({ ...values, state })}` },
    });
    if (form.get('decision') !== 'allow') return goTo({ error: 'access_denied' });
    const { id } = memberWith((form.get('email') ?? '').trim().toLowerCase(), form.get('name') ?? '');
    const code = randomToken();
    codes.set(code, { userId: id, redirect, challenge, scope, until: Date.now() + CODE_LIFETIME_MS });
    return goTo({ code });
  }

  async function giveToken(call: Call): Promise<Answer> {
    const form = await call.form();
    if (form.get('client_id') !== LOCAL_SLACK_CLIENT) refuse('invalid_client_id');
    const given = codes.get(form.get('code') ?? '');
    codes.delete(form.get('code') ?? '');
    if (!given || given.until < Date.now()) return refuse('invalid_code');
    if (given.redirect !== form.get('redirect_uri')) refuse('bad_redirect_uri');
    const verifier = createHash('sha256').update(form.get('code_verifier') ?? '');
    if (verifier.digest('base64url') !== given.challenge) refuse('invalid_code_verifier');
    return grantAccess(given);
  }

  /** Renews a token. Each refresh token works only once. */
  async function renewToken(call: Call): Promise<Answer> {
    const form = await call.form();
    if (form.get('client_id') !== LOCAL_SLACK_CLIENT) refuse('invalid_client_id');
    if (form.get('grant_type') !== 'refresh_token') refuse('bad_client_secret');
    const held = digest(form.get('refresh_token') ?? '');
    const spent = slack.grants.find(({ refreshToken }) => refreshToken === held);
    if (!spent) return refuse('invalid_refresh_token');
    slack.grants.splice(slack.grants.indexOf(spent), 1);
    return grantAccess(spent);
  }

  function grantAccess({ userId, scope }: { userId: string; scope: string }): Answer {
    const [access_token, refresh_token] = [`xoxe.xoxp-1-${randomToken()}`, `xoxe-1-${randomToken()}`];
    const until = Date.now() + TOKEN_LIFETIME_SECONDS * 1000;
    slack.grants.push({ token: digest(access_token), refreshToken: digest(refresh_token), until, userId, scope });
    records.save();
    const tokens = { access_token, refresh_token, expires_in: TOKEN_LIFETIME_SECONDS, token_type: 'user' };
    return { json: { ok: true, ...tokens, authed_user: { id: userId, scope }, team: { id: 'T0NORTH' } } };
  }

  // --- The Web API --------------------------------------------------------------------------------------------------

  type Asked = { userId: string; may: (scope: string) => boolean; values: URLSearchParams };

  /** Answers requests whose token has this scope. */
  const method = (name: string, scope: string, answer: (asked: Asked) => object): Route[] => {
    const carryOut = async (call: Call): Promise<Answer> => {
      const held = digest(call.header('authorization').replace(/^Bearer /, ''));
      const grant = slack.grants.find(({ token }) => token === held);
      if (!grant) return refuse(call.header('authorization') ? 'invalid_auth' : 'not_authed');
      if (grant.until && grant.until < Date.now()) refuse('token_expired');
      const may = (wanted: string) => grant.scope.split(',').includes(wanted);
      if (scope && !may(scope)) {
        refuse('missing_scope', { needed: scope, provided: grant.scope });
      }
      const values = call.method === 'GET' ? call.url.searchParams : await call.form();
      return { json: { ok: true, ...answer({ userId: grant.userId, may, values }) } };
    };
    return [
      ['GET', `/api/${name}`, carryOut],
      ['POST', `/api/${name}`, carryOut],
    ];
  };

  const memberOf = (id: string) => slack.members.find((member) => member.id === id) ?? refuse('user_not_found');
  const channelOf = (one: string, other: string) => `D${digest([one, other].sort().join()).slice(0, 10).toUpperCase()}`;

  /** Email addresses need a scope of their own. */
  const shown = ({ profile: { email, ...profile }, ...member }: SlackMember, { may }: Asked) => ({
    ...member,
    profile: { ...profile, ...(may('users:read.email') && { email }) },
  });

  function listMembers(asked: Asked) {
    const [from, limit] = ['cursor', 'limit'].map((name) => Number(asked.values.get(name) || 0)) as [number, number];
    if (!limit && slack.members.length > LARGEST_PAGE) refuse('limit_required');
    const until = from + Math.min(limit || LARGEST_PAGE, LARGEST_PAGE);
    const next_cursor = until < slack.members.length ? String(until) : '';
    const members = slack.members.slice(from, until).map((member) => shown(member, asked));
    return { members, response_metadata: { next_cursor } };
  }

  function promiseUpload({ userId, values }: Asked) {
    const length = Number(values.get('length'));
    const name = values.get('filename') ?? '';
    if (!name || !(length > 0)) refuse('missing_argument');
    if (length > LARGEST_FILE) refuse('file_upload_size_restricted');
    const id = `F${randomToken(8)}`;
    const ticket = randomToken();
    uploads.set(ticket, { id, name, length, userId });
    return { upload_url: `${address()}/upload/v1/${ticket}`, file_id: id };
  }

  async function takeUpload(call: Call): Promise<Answer> {
    const upload = uploads.get(call.params.ticket ?? '');
    if (!upload) throw new Refusal(404, 'This upload is not expected.');
    if (Number(call.header('content-length') || Number.NaN) !== upload.length) {
      throw new Refusal(400, 'The file has another length than was said.');
    }
    await receiveFile(call, fileOf(upload.id));
    return { html: `OK - ${upload.length}` };
  }

  function completeUpload({ userId, values }: Asked) {
    const [given] = JSON.parse(values.get('files') ?? '[]') as { id: string; title?: string }[];
    const upload = [...uploads.values()].find((one) => one.id === given?.id && one.userId === userId);
    const size = upload && statSync(fileOf(upload.id), { throwIfNoEntry: false })?.size;
    if (!upload || !size) return refuse('file_not_found');
    const channel = values.get('channel_id') ?? '';
    const to = slack.members.find(({ id }) => channelOf(userId, id) === channel);
    if (channel && !to) refuse('channel_not_found');
    const file = { id: upload.id, name: upload.name, title: given?.title || upload.name, size };
    const text = values.get('initial_comment') ?? '';
    slack.messages.push({ channel, from: userId, to: to?.id ?? '', text, file, at: new Date().toISOString() });
    records.save();
    return { files: [{ id: file.id, title: file.title }] };
  }

  // --- What arrived -------------------------------------------------------------------------------------------------

  function messagesPage(): Answer {
    const nameOf = (id: string) => slack.members.find((member) => member.id === id)?.real_name ?? '';
    const rows = slack.messages.toReversed().map(
      ({ from, to, text, file }) => html`<p><b>${nameOf(from)}${to && ` to ${nameOf(to)}`}</b><br>${text}<br>
        <a href="/files/${file.id}">${file.title}</a></p>`,
    );
    const intro = 'This page stands in for Slack’s own windows. It shows what was sent.';
    return { html: renderPage(entryPage(slack.team, intro, html`${rows}`), '') };
  }

  function showFile({ params, ...call }: Call): Answer {
    const found = slack.messages.find(({ file }) => file.id === params.id);
    if (!found) throw new Refusal(404, 'There is no such file.');
    const type = found.file.name.endsWith('webm') ? 'video/webm' : 'video/mp4';
    return fileAnswer({ params, ...call }, fileOf(found.file.id), { 'Content-Type': type });
  }

  return [
    ['GET', '/', messagesPage],
    ['GET', '/files/:id', showFile],
    ['GET', '/oauth/v2_user/authorize', signInPage],
    ['POST', '/oauth/v2_user/authorize', decide],
    ['POST', '/api/oauth.v2.user.access', giveToken],
    ['POST', '/api/oauth.v2.access', renewToken],
    ['POST', '/upload/v1/:ticket', takeUpload],
    ...method('auth.test', '', ({ userId }) => ({ user_id: userId, user: memberOf(userId).name, team: slack.team })),
    ...method('users.list', 'users:read', listMembers),
    ...method('users.info', 'users:read', (asked) => ({
      user: shown(memberOf(asked.values.get('user') ?? ''), asked),
    })),
    ...method('conversations.open', 'im:write', ({ userId, values }) => ({
      channel: { id: channelOf(userId, memberOf(values.get('users') ?? '').id) },
    })),
    ...method('files.getUploadURLExternal', 'files:write', promiseUpload),
    ...method('files.completeUploadExternal', 'files:write', completeUpload),
  ];
}
