import { createHash, randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { join } from 'node:path';
import { resourcesFolder } from '../core/folders';
import { userError } from '../core/user-error';

/**
 * Sign-ins that run in the user's browser end with the provider sending the browser back to an address on this
 * computer. This is the receiver: a short-lived listener on the loopback interface, one waiting sign-in per port.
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

export type ListenOptions = {
  port: number;
  pathName: string;
  successHtml?: string;
  timeoutMs?: number;
  timeoutMessage?: string;
};

type PendingWait = { supersede: () => Promise<void>; cancel: (message?: string) => Promise<void> };

type Hooks = { openInBrowser: (address: string) => unknown };

let hooks: Hooks = { openInBrowser: () => {} };

export function configure(given: Partial<Hooks>) {
  hooks = { ...hooks, ...given };
}

const pendingByPort = new Map<number, PendingWait>();
/** Settles once the port's last listener is gone, so that its successor finds the port free. */
const portFreed = new Map<number, Promise<void>>();

/** Waits for the browser's return. A wait that is already pending on the port gives way to this one. */
export function listenForCode({
  port,
  pathName,
  successHtml = doneHtml(),
  timeoutMs = DEFAULT_WAIT_MS,
  timeoutMessage = 'Sign-in was not finished. Try again.',
}: ListenOptions): Promise<CallbackPayload> {
  const free = pendingByPort.get(port)?.supersede() ?? portFreed.get(port);

  return new Promise((resolve, reject) => {
    let server: Server | null = null;
    let timer: NodeJS.Timeout | undefined;
    let closing: Promise<void> | null = null;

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
      supersede: () => fail(userError('SIGN_IN_SUPERSEDED', 'Sign-in was restarted.')),
      cancel: (message) => fail(userError('SIGN_IN_CANCELLED', message || 'Sign-in was cancelled.')),
    };
    pendingByPort.set(port, wait);

    function answer(request: IncomingMessage, response: ServerResponse) {
      const address = readTarget(request, port);
      // Pages of other sites can point an image or a frame here; only the browser's own navigation is a return.
      const embedded = (request.headers['sec-fetch-dest'] ?? 'document') !== 'document';
      if (closing || !address) return sendEmpty(response, 400);
      if (address.pathname !== pathName) return sendEmpty(response, 404);
      if (embedded) return sendEmpty(response, 400);

      const values = address.searchParams;
      const problem = values.get('message') || values.get('error_description') || values.get('error');
      const complete =
        values.get('code') || values.get('handoff') || (values.get('access_token') && values.get('refresh_token'));
      if (problem) {
        sendPage(response, doneHtml({ title: 'Sign-in did not finish', message: problem }));
        fail(new Error(problem), response);
      } else if (complete) {
        sendPage(response, successHtml);
        const payload = Object.fromEntries(CALLBACK_VALUES.map((name) => [name, values.get(name)])) as CallbackPayload;
        settle(() => resolve(payload), response);
      } else {
        sendPage(response, hashBridgeHtml());
      }
    }

    function listen() {
      if (closing) return;
      server = createServer(answer);
      server.on('error', (error: NodeJS.ErrnoException) => {
        const taken = error.code === 'EADDRINUSE';
        fail(taken ? new Error('Another sign-in is still open. Wait a moment and try again.') : error);
      });
      timer = setTimeout(() => fail(new Error(timeoutMessage)), timeoutMs);
      server.listen(port, '127.0.0.1');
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

/** Opens the provider's page in the user's browser. */
export async function openAuthorize(address: string): Promise<void> {
  await hooks.openInBrowser(address);
}

/** Base64 in the form that addresses can carry. */
export function base64Url(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString('base64url');
}

/** A secret for one sign-in, and its digest that travels ahead with the browser. */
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

function sendPage(response: ServerResponse, html: string) {
  // The addresses of these pages carry codes and tokens: nothing may keep them or pass them on.
  const headers = { 'Content-Type': 'text/html', 'Cache-Control': 'no-store', 'Referrer-Policy': 'no-referrer' };
  response.writeHead(200, { ...headers, Connection: 'close' }).end(html);
}

function escapeHtml(text: string) {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');
}

let logo: string | undefined;

function logoMark() {
  if (logo === undefined) {
    try {
      logo = readFileSync(join(resourcesFolder, 'icons', 'murri-logo.svg'), 'utf8');
    } catch {
      logo = '';
    }
  }
  return logo;
}

/** The page that the browser shows at the end. */
export function doneHtml({
  title = "You're connected",
  message = 'You can close this window now.',
}: {
  title?: string;
  message?: string;
} = {}): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)} — Tavlo</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #141625; color: #f5f8ff;
    font: 16px/1.5 Inter, "Segoe UI", system-ui, sans-serif; }
  main { box-sizing: border-box; width: min(26rem, calc(100vw - 2rem)); padding: 2.5rem 2rem; text-align: center;
    background: #1d2036; border: 1px solid #2c3052; border-radius: 20px; box-shadow: 0 24px 60px #0006; }
  svg { width: 72px; height: 72px; border-radius: 50%; }
  h1 { margin: 1.25rem 0 .5rem; font-size: 1.5rem; line-height: 1.25; overflow-wrap: anywhere; }
  p { margin: 0; color: #b9c3d9; overflow-wrap: anywhere; }
</style>
</head>
<body><main>${logoMark()}<h1>${escapeHtml(title)}</h1><p>${escapeHtml(message)}</p></main></body>
</html>`;
}

/** Some providers put their values behind the `#`, which no server sees: this page asks again with them in the query. */
export function hashBridgeHtml(): string {
  return `<!doctype html>
<html lang="en">
<head><meta charset="utf-8"><title>Tavlo</title></head>
<body><script>
  const given = new URLSearchParams(location.hash.slice(1));
  const address = new URL(location.href);
  let found = false;
  for (const name of ['access_token', 'refresh_token', 'code', 'state', 'error', 'error_description', 'expires_in', 'token_type']) {
    const value = given.get(name);
    if (!value) continue;
    address.searchParams.set(name, value);
    found = true;
  }
  if (!found && !address.searchParams.get('error')) {
    address.searchParams.set('error', 'Browser sign-in did not finish. Try again.');
  }
  address.hash = '';
  location.replace(address);
</script></body>
</html>`;
}
