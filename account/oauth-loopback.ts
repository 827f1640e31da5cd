import { createHash, randomBytes } from 'node:crypto';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { inBackground } from '../core/in-background';
import { told } from '../core/told-failures';
import { type UserError, userError } from '../core/user-error';
import { doneHtml, hashBridgeHtml, TAB_MARK } from '../platform/loopback-pages';
import { createOwnServer } from '../platform/own-connection';
import { createStartPage, sendPage } from '../platform/start-page';

/**
 * Sign-ins that run in the user's browser begin and end here: a short-lived listener on the loopback interface opens
 * the provider's page, and the provider sends the browser back to it. One sign-in waits on each port.
 *
 * Any page of any site can send a browser here, and so can every program on this computer. A return therefore only
 * counts in the tab that we have opened, or with a secret that only the provider's page has received.
 */

const DEFAULT_WAIT_MS = 3 * 60_000;
/** How long a browser may take to fetch the result page once the sign-in is decided. */
const RESULT_PAGE_MS = 1_000;

const CALLBACK_VALUES = [
  'code',
  'handoff',
  'state',
  'access_token',
  'refresh_token',
  'expires_at',
  'expires_in',
] as const;

/** What came back in the address, null where a value was not given. */
export type CallbackPayload = Record<(typeof CALLBACK_VALUES)[number], string | null>;

/** A permission that users can deselect although nothing works without it, and the error if they do. */
export type NeededScope = { scope: string; otherwise: UserError };

/** Whether the user has deselected the permission. A provider that lists no permissions has granted all of them. */
export const isLeftOut = ({ scope }: NeededScope, granted: string | null | undefined) =>
  granted != null && !granted.split(' ').includes(scope);

type ListenOptions = {
  port: number;
  pathName: string;
  /** The provider's page. It opens in the user's browser as soon as we are listening for the return. */
  authorizeUrl: string;
  /**
   * A secret that only this page gets, and sends back. A return with this secret counts in any tab, because Firefox
   * opens pages that belong to a container in a new one.
   */
  state?: string;
  successHtml?: string;
  timeoutMs?: number;
  timeoutMessage?: string;
  needed?: NeededScope;
  /** Returns the error for `access_denied`, given the provider's reason. */
  denied?: (reason: string) => UserError;
  /**
   * Decides whether to accept a return in another tab. The link in a confirmation mail opens one, but anybody could
   * have sent that link. The user is only asked once. Without this function, such a return is never accepted.
   */
  acceptsReturnFromOtherTab?: (payload: CallbackPayload) => Promise<boolean>;
};

type PendingWait = { supersede: () => Promise<void>; cancel: (message?: string) => Promise<void> };

type Hooks = {
  /** Throws if there is no browser to open. */
  openInBrowser: (address: string) => unknown;
  /** Called if no browser could be opened. The user can type this address into one as long as the sign-in waits. */
  noBrowserOpened: (address: string) => unknown;
  /** Called when the browser has come back, so that the user returns to Tavlo. */
  onBrowserReturned: () => unknown;
};

let hooks: Hooks = { openInBrowser: () => {}, noBrowserOpened: () => {}, onBrowserReturned: () => {} };

export function configure(given: Partial<Hooks>) {
  hooks = { ...hooks, ...given };
}

const pendingByPort = new Map<number, PendingWait>();
/** Settles once the port's last listener is gone, so that its successor finds the port free. */
const portFreed = new Map<number, Promise<void>>();

/** Opens the provider's page and waits for the browser's return. Ends any other sign-in that waits on the port. */
export function listenForCode({
  port,
  pathName,
  authorizeUrl,
  state,
  successHtml = doneHtml(),
  timeoutMs = DEFAULT_WAIT_MS,
  timeoutMessage = 'Sign-in was not finished. Try again.',
  needed,
  denied,
  acceptsReturnFromOtherTab,
}: ListenOptions): Promise<CallbackPayload> {
  const free = pendingByPort.get(port)?.supersede() ?? portFreed.get(port);
  const startPage = createStartPage(authorizeUrl);

  return new Promise((resolve, reject) => {
    let server: Server | null = null;
    let timer: NodeJS.Timeout | undefined;
    let closing: Promise<void> | null = null;
    let asked = false;

    function settle(deliver: () => void, lastAnswer?: ServerResponse): Promise<void> {
      if (closing) return closing;
      clearTimeout(timer);
      if (pendingByPort.get(port) === wait) pendingByPort.delete(port);
      const closed = (server ? closeServer(server, lastAnswer) : (free ?? Promise.resolve())).then(() => {
        if (portFreed.get(port) === closed) portFreed.delete(port);
      });
      closing = closed;
      portFreed.set(port, closed);
      deliver();
      return closed;
    }
    const fail = (error: unknown, lastAnswer?: ServerResponse) => settle(() => reject(error), lastAnswer);

    const wait: PendingWait = {
      supersede: () => fail(userError(...told.signInSuperseded)),
      cancel: (message) => fail(message ? userError('SIGN_IN_CANCELLED', message) : userError(...told.signInCancelled)),
    };
    pendingByPort.set(port, wait);

    function answer(request: IncomingMessage, response: ServerResponse) {
      const address = readTarget(request, port);
      if (closing || !address) return sendEmpty(response, 400);
      if (address.pathname === startPage.path) return startPage.answer(request, response);
      if (address.pathname !== pathName) return sendEmpty(response, 404);
      // Pages of other sites can use this address for an image or a frame. Only a real navigation is a return.
      if ((request.headers['sec-fetch-dest'] ?? 'document') !== 'document') return sendEmpty(response, 400);

      const values = address.searchParams;
      const mark = values.get(TAB_MARK);
      if (mark === null) return sendPage(response, hashBridgeHtml());
      if (mark === startPage.mark || (state && values.get('state') === state)) takeReturn(values, response);
      else takeReturnFromElsewhere(values, response);
    }

    function problemIn(values: URLSearchParams): UserError | undefined {
      const code = values.get('error');
      const reason = values.get('error_description') ?? '';
      if (denied && code === 'access_denied') return denied(reason);
      const words = values.get('message') || reason || code;
      if (words) return userError(code || 'SIGN_IN_FAILED', words);
      if (!isComplete(values)) return userError('SIGN_IN_FAILED', 'Browser sign-in did not finish. Try again.');
      return needed && isLeftOut(needed, values.get('scope')) ? needed.otherwise : undefined;
    }

    function takeReturn(values: URLSearchParams, response: ServerResponse) {
      const problem = problemIn(values);
      if (problem) {
        sendPage(response, doneHtml({ title: 'Sign-in did not finish', message: problem.message }));
        void fail(problem, response);
      } else {
        sendPage(response, successHtml);
        void settle(() => resolve(payloadOf(values)), response);
      }
      hooks.onBrowserReturned();
    }

    /**
     * Handles a return in a tab that we haven't opened. Its texts can come from anybody, so they aren't shown. Unless
     * the user accepts it, the wait for our own tab continues.
     */
    function takeReturnFromElsewhere(values: URLSearchParams, response: ServerResponse) {
      if (asked || !acceptsReturnFromOtherTab || !isComplete(values)) {
        const message = 'Go back to Tavlo and try again.';
        return sendPage(response, doneHtml({ title: 'Sign-in did not finish', message }));
      }
      asked = true;
      sendPage(response, doneHtml({ title: 'Almost there', message: 'Go back to Tavlo to finish.' }));
      hooks.onBrowserReturned();
      const payload = payloadOf(values);
      inBackground('tavlo: a sign-in from another tab', async () => {
        const taken = await acceptsReturnFromOtherTab(payload).catch((error) => {
          asked = false; // the user wasn't asked, because the return was worthless
          throw error;
        });
        if (taken) void settle(() => resolve(payload));
      });
    }

    async function openBrowser() {
      const address = `http://127.0.0.1:${port}${startPage.path}`;
      try {
        await hooks.openInBrowser(address);
      } catch (error) {
        console.error('tavlo: no browser for the sign-in', error);
        if (!closing) hooks.noBrowserOpened(address);
      }
    }

    function listen() {
      if (closing) return;
      server = createOwnServer(answer);
      server.on('error', (error: NodeJS.ErrnoException) => {
        const taken = error.code === 'EADDRINUSE';
        void fail(taken ? new Error('Another sign-in is still open. Wait a moment and try again.') : error);
      });
      timer = setTimeout(() => fail(new Error(timeoutMessage)), timeoutMs);
      server.listen(port, '127.0.0.1', openBrowser);
    }
    if (free) void free.then(listen);
    else listen();
  });
}

/** Ends the wait on the port, if there is one; settles when its listener is gone. */
export function cancelListen(port: number, message?: string): Promise<void> {
  return pendingByPort.get(port)?.cancel(message) ?? Promise.resolve();
}

/** Closes every connection, then the listener. A page still on its way to the browser gets a moment to arrive. */
export function closeServer(server: Server | null | undefined, lastAnswer?: ServerResponse): Promise<void> {
  if (!server) return Promise.resolve();
  return new Promise((resolve) => {
    server.close(() => resolve());
    const cut = () => {
      clearTimeout(timer);
      server.closeAllConnections();
    };
    const timer = setTimeout(cut, RESULT_PAGE_MS);
    if (lastAnswer && !lastAnswer.writableFinished) lastAnswer.once('close', cut);
    else cut();
  });
}

/** Base64 in the form that addresses can carry. */
export function base64Url(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString('base64url');
}

/** Creates a secret for one sign-in, and its digest, which the browser takes to the provider first. */
export function pkcePair(): { verifier: string; challenge: string } {
  const verifier = base64Url(randomBytes(32));
  return { verifier, challenge: base64Url(createHash('sha256').update(verifier).digest()) };
}

function readTarget(request: IncomingMessage, port: number): URL | null {
  try {
    return new URL(request.url ?? '', `http://127.0.0.1:${port}`);
  } catch {
    return null;
  }
}

function sendEmpty(response: ServerResponse, status: number) {
  response.writeHead(status).end();
}

const payloadOf = (values: URLSearchParams) =>
  Object.fromEntries(CALLBACK_VALUES.map((name) => [name, values.get(name)])) as CallbackPayload;

const isComplete = (values: URLSearchParams) =>
  Boolean(values.get('code') || values.get('handoff') || (values.get('access_token') && values.get('refresh_token')));
