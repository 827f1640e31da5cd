import { randomBytes } from 'node:crypto';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { base64Url, closeServer, pkcePair } from '../../account/oauth-loopback';
import { told } from '../../core/told-failures';
import { userError } from '../../core/user-error';
import { doneHtml } from '../../platform/loopback-pages';
import { createOwnServer, isTakenByOthers } from '../../platform/own-connection';
import { sendPage } from '../../platform/start-page';
import { noCode, type SignInCode } from './code-exchange';
import type { PendingSignIn } from './pending-sign-in';
import type { SlackApp } from './slack-app';

const PORT = 4345;
const RETURN_PATH = '/slack/callback';
const SCOPES = 'users:read,users:read.email,im:write,files:write,files:read,chat:write';
const WAIT_MS = 10 * 60_000;
const LOOK_EVERY_MS = 400;

const receiverAt = (port = PORT) => `http://127.0.0.1:${port}${RETURN_PATH}`;
/** The address to which Slack sends the browser back. Exchanging the code needs the same address again. */
export const redirectTo = ({ returnPage }: SlackApp, port?: number) => returnPage || receiverAt(port);

const RESTARTS = 'You can close this window now. The app is restarting.';

const notFinished = () => userError('SIGN_IN_TIMEOUT', 'Slack sign-in was not finished. Try Add to Slack again.');
const notHeard = () =>
  userError(
    'PORT_OF_OTHERS',
    "Another user of this computer has Tavlo open, so Slack's answer cannot reach yours. Approve Tavlo in your browser, then copy the address of the page that does not open, and paste it as the redirect URL under Slack in Settings.",
  );
const cancelled = () => userError(...told.slackSignInCancelled);

type Waiting = { state: string; restarts: boolean; take: (code: string) => void; fail: (error: Error) => void };

type Outside = {
  /** The page where the user approves. */
  authorizeUrl: string;
  pending: PendingSignIn;
  accountId: () => string;
  openInBrowser: (address: string) => Promise<unknown>;
  /** Called when the user comes back from the browser. */
  onBrowserReturned: () => unknown;
  port?: number;
  waitMs?: number;
};

export type SlackSignIn = ReturnType<typeof createSlackSignIn>;

/**
 * Signs in to Slack in the user's browser. The server that receives the answer runs as long as the program, because an
 * approval can come after the program has stopped waiting, or for another copy of the program.
 */
export function createSlackSignIn(outside: Outside) {
  const { authorizeUrl, pending, accountId, openInBrowser, onBrowserReturned, port = PORT, waitMs = WAIT_MS } = outside;
  let server: Promise<Server> | null = null;
  let waiting: Waiting | null = null;
  /** Stops the waiting of a copy that has no server of its own. */
  let looking: AbortController | null = null;

  // --- The receiver -------------------------------------------------------------------------------------------------

  function ensureCallbackServer(): Promise<Server> {
    server ??= listen().catch((error) => {
      server = null;
      throw error;
    });
    return server;
  }

  const listen = () =>
    new Promise<Server>((resolve, reject) => {
      const started = createOwnServer(answer);
      started.on('error', (error: NodeJS.ErrnoException) => {
        if (started.listening) return console.error('tavlo: slack callback server', error);
        const sentence = `Port ${port} is in use. Quit extra Tavlo copies (or other apps on that port), then try Add to Slack again.`;
        reject(error.code === 'EADDRINUSE' ? userError('PORT_IN_USE', sentence, error) : error);
      });
      started.listen(port, '127.0.0.1', () => resolve(started));
    });

  function answer(request: IncomingMessage, response: ServerResponse) {
    const [target = '', base] = [request.url, receiverAt(port)];
    const address = URL.canParse(target, base) ? new URL(target, base) : null;
    // Pages of other sites can load this address as an image or a frame.
    const isNavigation = (request.headers['sec-fetch-dest'] ?? 'document') === 'document';
    if (!address || !isNavigation) return response.writeHead(400).end();
    if (address.pathname !== RETURN_PATH) return response.writeHead(404).end();
    takeReturn(address.searchParams, response);
  }

  function takeReturn(values: URLSearchParams, response: ServerResponse) {
    const code = values.get('code') ?? '';
    const state = values.get('state') ?? '';
    const given = values.get('error') ?? '';
    // Any page can send the browser here without a state, and its words would be shown as Tavlo's.
    const error = given && (/^[a-z_]+$/.test(given) ? given : 'unknown_error');
    const record = pending.read();
    const waiter = !state || state === waiting?.state ? waiting : null;
    const fail = (reason: string) =>
      doneHtml({
        title: 'Sign-in failed',
        message: `Slack sign-in failed (${reason}). Return to Tavlo and click Add to Slack again.`,
      });

    // Any page can send the browser here with an approval for another Slack account, and recordings would go to a
    // stranger.
    if (state && !waiter && record?.state !== state) return sendPage(response, fail('state mismatch'));
    if (error) {
      sendPage(response, fail(error));
      waiter?.fail(userError(error, error));
    } else if (!code) {
      response.writeHead(400, { 'Content-Type': 'text/plain' }).end('Missing authorization code.');
      waiter?.fail(noCode());
    } else if (waiter) {
      sendPage(response, doneHtml(waiter.restarts ? { message: RESTARTS } : {}));
      waiter.take(code);
    } else {
      pending.write({ code });
      const message =
        'Tavlo saved your Slack sign-in. Switch back to Tavlo and click Add to Slack once more to finish.';
      sendPage(response, doneHtml({ title: 'Almost done', message }));
    }
    if (waiter || record) onBrowserReturned();
  }

  // --- A sign-in ----------------------------------------------------------------------------------------------------

  function open(app: SlackApp, challenge: string, state: string) {
    const values = new URLSearchParams({
      client_id: app.clientId,
      scope: SCOPES,
      redirect_uri: redirectTo(app, port),
      code_challenge: challenge,
      code_challenge_method: 'S256',
      state,
    });
    return openInBrowser(`${authorizeUrl}?${values}`);
  }

  /** Waits for the answer that the server receives. Only one sign-in can wait at a time. */
  function hear(state: string, restarts: boolean): Promise<string> {
    waiting?.fail(userError(...told.slackSignInSuperseded));
    return new Promise((resolve, reject) => {
      const settle = () => {
        clearTimeout(timer);
        if (waiting === waiter) waiting = null;
      };
      const waiter: Waiting = {
        state,
        restarts,
        take(code) {
          settle();
          resolve(code);
        },
        fail(error) {
          settle();
          reject(error);
        },
      };
      const timer = setTimeout(() => waiter.fail(notFinished()), waitMs);
      waiting = waiter;
    });
  }

  /** Another copy of the program uses the port, and stores the code where all copies can read it. */
  async function lookForCode(verifier: string): Promise<SignInCode> {
    looking?.abort(userError(...told.slackSignInSuperseded));
    const mine = new AbortController();
    looking = mine;
    for (let waited = 0; waited < waitMs; waited += LOOK_EVERY_MS) {
      mine.signal.throwIfAborted();
      const found = pending.read();
      if (found?.code) {
        pending.clear();
        return { code: found.code, verifier: found.verifier || verifier };
      }
      await wait(LOOK_EVERY_MS, undefined, { signal: mine.signal }).catch(() => {});
    }
    throw notFinished();
  }

  /** `restarts` makes the last page in the browser say that the program restarts. */
  async function connect(app: SlackApp, restarts: boolean): Promise<SignInCode> {
    const approved = pending.read();
    if (approved?.code) {
      pending.clear();
      return { code: approved.code, verifier: approved.verifier };
    }
    const { verifier, challenge } = pkcePair();
    const state = base64Url(randomBytes(24));
    pending.write({ verifier, state, accountId: accountId() });
    const isHeard = await ensureCallbackServer().then(
      () => true,
      (error) => {
        if (error.code === 'PORT_IN_USE') return false;
        throw error;
      },
    );
    if (!isHeard) {
      await open(app, challenge, state);
      if (await isTakenByOthers(port)) throw notHeard();
      return lookForCode(verifier);
    }
    const code = hear(state, restarts);
    const waiter = waiting;
    open(app, challenge, state).catch((error) => waiter?.fail(error));
    return { code: await code, verifier };
  }

  function cancel() {
    waiting?.fail(cancelled());
    looking?.abort(cancelled());
  }

  return {
    ensureCallbackServer,
    connect,
    /** Called when another account comes into use, to stop waiting for the sign-in of the former one. */
    cancel,
    async closeCallbackServer() {
      cancel();
      const closing = server;
      server = null;
      await closeServer(await closing?.catch(() => null));
    },
  };
}

/**
 * Returns the code from an address that the user has copied from the browser, or from only the last part of it. Empty
 * if there is none.
 */
export function parseCallbackCode(pasted: string): string {
  const text = pasted.trim();
  const base = receiverAt();
  if (!text || !URL.canParse(text, base)) return '';
  return new URL(text, base).searchParams.get('code') ?? '';
}
