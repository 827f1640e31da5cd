import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { doneHtml, startHtml } from './loopback-pages';
import { createOwnServer } from './own-connection';

/** How long a browser may take to start and request its page. */
const BROWSER_STARTS_WITHIN_MS = 60_000;

/**
 * The first page that the user's browser opens, on a server of ours. Every user of the computer can read a browser's
 * command line, so the address there only leads to this page, which gets the real address once and goes on to it. It
 * also marks the tab, so that we recognise it when it comes back.
 */
export function createStartPage(onwardTo: string) {
  const path = `/start/${randomBytes(18).toString('base64url')}`;
  const mark = randomBytes(18).toString('base64url');
  let used = false;
  return {
    path,
    mark,
    answer(request: IncomingMessage, response: ServerResponse) {
      if (request.method !== 'POST') return sendPage(response, startHtml());
      if (used) {
        const message = 'This page works only once. Go back to Tavlo and start again.';
        return sendPage(response, doneHtml({ title: 'Start again', message }), 410);
      }
      used = true;
      response.writeHead(200, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store', Connection: 'close' });
      response.end(JSON.stringify({ address: onwardTo, mark }));
    },
  };
}

/** The addresses of these pages can contain codes and tokens, so the pages must not be cached or sent as a referrer. */
export function sendPage(response: ServerResponse, html: string, status = 200) {
  const headers = { 'Content-Type': 'text/html', 'Cache-Control': 'no-store', 'Referrer-Policy': 'no-referrer' };
  response.writeHead(status, { ...headers, Connection: 'close' }).end(html);
}

/**
 * Opens a web address without showing other users what follows its `?` or `#`, such as summaries, codes and passwords
 * of meetings. Such an address is replaced by a page of ours that forwards to it.
 */
export async function openUnseen(address: string, openPage: (address: string) => Promise<void>): Promise<void> {
  if (!/[?#]/.test(address)) return openPage(address);
  const page = createStartPage(address);
  const server = createOwnServer((request, response) => {
    if (request.url !== page.path) return response.writeHead(404).end();
    page.answer(request, response);
    if (request.method === 'POST') server.close();
  });
  await new Promise<void>((listening, failed) => {
    server.once('error', failed);
    server.listen(0, '127.0.0.1', listening);
  });
  server.on('error', (error) => console.error('tavlo: start page', error));
  const late = setTimeout(() => server.close(), BROWSER_STARTS_WITHIN_MS);
  server.on('close', () => clearTimeout(late));
  late.unref();
  server.unref();
  try {
    await openPage(`http://127.0.0.1:${(server.address() as AddressInfo).port}${page.path}`);
  } catch (error) {
    server.close();
    throw error;
  }
}
