import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { adminWebUrl } from '../account/account-service';
import { closeServer } from '../account/oauth-loopback';
import { userError } from '../core/user-error';
import { createOwnServer } from '../platform/own-connection';

/**
 * The web console in the user's browser can see that Tavlo runs on this machine, and ask it to come to the front.
 * Nothing else is offered here, and to no other page or user of the machine.
 */

const PORT = 4351;

type Options = {
  port?: number;
  /** Brings the program to the front. */
  onOpen: () => unknown;
  /** The web console's address; settings can change it while the program runs. */
  consoleAddress?: () => string;
};

export async function startConsoleBridge({ port = PORT, onOpen, consoleAddress = adminWebUrl }: Options) {
  const server = createOwnServer(async (request, response) => {
    const { origin } = request.headers;
    const ofConsole = origin !== undefined && origin === originOf(consoleAddress());
    const mayAsk = origin === undefined || ofConsole;
    response.writeHead(mayAsk ? await answer(request, response, onOpen) : 403, {
      'Access-Control-Allow-Methods': 'GET, POST, OPTIONS',
      'Access-Control-Allow-Headers': 'Content-Type',
      'Access-Control-Allow-Private-Network': 'true',
      'Access-Control-Max-Age': '600',
      Vary: 'Origin',
      'Cache-Control': 'no-store',
      ...(ofConsole ? { 'Access-Control-Allow-Origin': origin } : {}),
    });
    response.end(response.statusCode === 200 ? '{"ok":true}' : undefined);
  });
  await new Promise<void>((listening, failed) => {
    // Mostly, another copy of Tavlo uses the port: the packaged one, or that of another user.
    server.once('error', (error) => failed(userError('PORT_IN_USE', 'The web console cannot reach this copy.', error)));
    server.listen(port, '127.0.0.1', listening);
  });
  server.on('error', (error) => console.error('console bridge', error));
  return { port: (server.address() as AddressInfo).port, close: () => closeServer(server) };
}

async function answer(request: IncomingMessage, response: ServerResponse, onOpen: () => unknown): Promise<number> {
  const path = pathOf(request.url);
  if (path === null) return 400;
  if (request.method === 'OPTIONS') return 204;
  if (request.method === 'GET' && path === '/status') {
    response.setHeader('Content-Type', 'application/json');
    return 200;
  }
  if (request.method !== 'POST' || path !== '/open') return 404;
  try {
    await onOpen();
    return 204;
  } catch (error) {
    console.error('console bridge', error);
    return 500;
  }
}

const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : '');

function pathOf(target = ''): string | null {
  const base = 'http://127.0.0.1';
  return URL.canParse(target, base) ? new URL(target, base).pathname : null;
}
