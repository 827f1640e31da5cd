import { randomBytes, randomUUID, timingSafeEqual } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { readdir, readFile, rm } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { extname, join, normalize } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import { postedFile } from '../../core/posted-file';
import { codeOf } from '../../core/user-error';
import { workingFolder } from '../../core/working-folder';
import type { Origin, OriginAnswer, OriginRequest, PlatformWindow } from '../index';
import { createOwnServer, FORBIDDEN } from '../own-connection';
import { type MainFrame, type PageFrame, POST_PATH, SOCKET_PATH, TOKEN_HEADER, type WaitingFrame } from './page-frames';
import { decode, encode } from './wire';

export const ORIGIN_HOST = 'tavlo.localhost';
export const ORIGIN = `http://${ORIGIN_HOST}`;
export const SECRET_COOKIE = 'tavlo';
/** A new browser window first requests an address below this path, by which we recognise it. It stays empty there. */
export const ENTRY_PATH = '/window/';

/** How many items of a list are sent at a time. */
const LIST_PART = 250;
/** The files of the interface are loaded into memory after this time, when the first page has been drawn. */
const KEPT_AFTER_MS = 2_000;
const LOST = 'Error: The connection to Tavlo was lost.';

const CONTENT_POLICY = [
  "default-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  // Notes may show pictures from the web, but nothing else comes from there.
  "img-src 'self' data: blob: https:",
  "media-src 'self' data: blob:",
  "font-src 'self' data:",
  "connect-src 'self' data: blob:",
  "worker-src 'self' blob:",
  "frame-src 'none'",
  "frame-ancestors 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.webm': 'video/webm',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/** What the server knows about a window: who it is, and who receives its frames. */
type OriginPage = {
  window(): PlatformWindow;
  token: string;
  received(frame: PageFrame, answer: (frame: MainFrame) => void): void;
  /** Called when the page's socket is open. */
  connected?(): void;
};

export type OriginServer = Origin & {
  readonly secret: string;
  listen(): Promise<number>;
  /**
   * Makes a new browser window wait at `ENTRY_PATH` plus this name, until we have recognised it by that address. It
   * must not wait there any longer: when the computer sleeps, the browser cancels the requests that it is waiting for.
   */
  addEntry(name: string): { stayEmpty(): void; remove(): void };
  addPage(page: OriginPage): { send(frame: MainFrame): void; remove(): void };
  close(): void;
};

type Posted = { path: string; size: number; type: string };

export function createOriginServer({
  interfaceFolder,
  log = console.error,
}: {
  interfaceFolder: string;
  log?: (text: string, error: unknown) => void;
}): OriginServer {
  const secret = randomBytes(32).toString('base64url');
  const routes = new Map<string, (request: OriginRequest) => Promise<OriginAnswer>>();
  const pages = new Map<string, OriginPage>();
  const entries = new Map<string, Promise<void>>();
  const sockets = new Map<string, WebSocket>();
  /** Frames for pages that are reconnecting. When the computer sleeps, all of them lose their connection. */
  const missed = new Map<string, MainFrame[]>();
  /** The ids of each page's requests that are being worked on. */
  const unanswered = new Map<string, Set<number>>();
  const posted = new Map<string, Posted & { token: string }>();
  /** All files of the interface by their paths, once the first page has been shown. */
  let kept: Map<string, Buffer> | undefined;
  let keeping: NodeJS.Timeout | undefined;

  const server = createOwnServer((request, response) => {
    answer(request, response).catch((error) => {
      log('tavlo: local origin', error);
      if (response.headersSent) response.destroy();
      else refuse(response, 500, 'Internal error');
    });
  }, upgrade);
  server.on('error', (error) => log('tavlo: local origin', error));
  // Errors of the connection itself aren't worth logging: the client has left or doesn't speak HTTP.
  server.on('clientError', (_error, socket) => socket.destroy());

  // A long recording may take any time to arrive.
  server.requestTimeout = 0;

  const socketServer = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 512 * 1024 * 1024 });
  function upgrade(request: IncomingMessage, socket: Socket, head: Buffer) {
    const url = addressOf(request);
    const page = pages.get(url.searchParams.get('window') ?? '');
    const ours = isOurs(request) && request.headers.origin === ORIGIN && hasSecret(request);
    if (!ours || url.pathname !== SOCKET_PATH || !page) return void socket.end(FORBIDDEN);
    socketServer.handleUpgrade(request, socket, head, (opened) => attach(page, opened));
  }

  /** Sends a frame to a page as soon as the page is connected. */
  function sendTo({ token }: OriginPage, frame: MainFrame) {
    const socket = sockets.get(token);
    if (socket && socket.readyState === socket.OPEN) socket.send(encode(frame));
    else missed.get(token)?.push(frame);
  }

  function attach(page: OriginPage, socket: WebSocket) {
    // A page that was reloaded opens a new socket. Nothing may be sent on the old one any more.
    sockets.get(page.token)?.terminate();
    sockets.set(page.token, socket);
    const send = (frame: MainFrame) => {
      if (socket.readyState === socket.OPEN) socket.send(encode(frame));
    };
    /** Sends a long list in parts. In one piece, it would delay everything else, including a running capture. */
    const sendInParts = async (id: number, list: unknown[]) => {
      let sent = 0;
      for (; list.length - sent > LIST_PART; sent += LIST_PART) {
        send({ kind: 'part', id, items: list.slice(sent, sent + LIST_PART) });
        await nextTurn();
      }
      send({ kind: 'reply', id, value: list.slice(sent) });
    };
    const answerOn = (frame: MainFrame) => {
      const isOpen = socket.readyState === socket.OPEN;
      if (isOpen && frame.kind === 'reply' && Array.isArray(frame.value) && frame.value.length > LIST_PART) {
        sendInParts(frame.id, frame.value).catch((error) => log('tavlo: window socket', error));
      } else {
        // If this connection was lost, the page gets the answer through the next one.
        sendTo(page, frame);
      }
    };
    for (const frame of missed.get(page.token) ?? []) send(frame);
    missed.delete(page.token);
    page.connected?.();
    keeping ??= setTimeout(
      () => keepInterface().catch((error) => log('tavlo: files of the interface', error)),
      KEPT_AFTER_MS,
    );
    socket.on('error', (error) => log('tavlo: window socket', error));
    socket.on('close', () => {
      if (sockets.get(page.token) !== socket) return;
      sockets.delete(page.token);
      if (pages.has(page.token)) missed.set(page.token, []);
    });
    socket.on('message', (data: Buffer, isBytes) => {
      const claimed: string[] = [];
      const claim = (id: string) => {
        const file = posted.get(id);
        if (file?.token !== page.token) throw new Error('A page names a file that it did not post.');
        posted.delete(id);
        claimed.push(file.path);
        return postedFile(file.path, { size: file.size, type: file.type });
      };
      try {
        const frame = decode(isBytes ? data : data.toString(), claim) as PageFrame | WaitingFrame;
        const atWork = unanswered.get(page.token);
        if (frame.kind === 'waiting') {
          for (const id of frame.ids) if (!atWork?.has(id)) send({ kind: 'failure', id, message: LOST });
          return;
        }
        if ('id' in frame) atWork?.add(frame.id);
        page.received(frame, (reply) => {
          if ('id' in frame) atWork?.delete(frame.id);
          answerOn(reply);
          for (const path of claimed) void rm(path, { force: true });
        });
      } catch (error) {
        // Our own pages never send anything that can't be decoded.
        log('tavlo: window socket', error);
        socket.terminate();
      }
    });
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    if (!isOurs(request)) return refuse(response, 403, 'Forbidden');
    const url = addressOf(request);

    // The only address that works without the secret, because the browser may not have the secret yet.
    if (url.pathname.startsWith(ENTRY_PATH)) {
      const entry = entries.get(url.pathname.slice(ENTRY_PATH.length));
      if (!entry) return refuse(response, 403, 'Forbidden');
      await entry;
      return void response.writeHead(204).end();
    }
    if (!hasSecret(request)) return refuse(response, 403, 'Forbidden');

    const token = request.headers[TOKEN_HEADER];
    const window = (typeof token === 'string' && pages.get(token)?.window()) || null;
    if (url.pathname === POST_PATH) {
      if (request.method !== 'POST' || !window) return refuse(response, 403, 'Forbidden');
      return takeFile(request, response, token as string);
    }
    const route = [...routes.keys()].find((path) => url.pathname === path || url.pathname.startsWith(`${path}/`));
    const serve = route === undefined ? serveInterface : routes.get(route);
    if (!serve) return refuse(response, 404, 'Not found');

    const left = new AbortController();
    response.on('close', () => left.abort());
    const given = await serve({
      method: request.method ?? 'GET',
      url,
      headers: request.headers as Record<string, string | undefined>,
      body: request,
      signal: left.signal,
      window,
    });
    await send(response, given, request.method === 'HEAD');
  }

  async function send(response: ServerResponse, { status, headers, body }: OriginAnswer, headOnly: boolean) {
    response.writeHead(status, { ...PAGE_HEADERS, ...lowerCased(headers) });
    if (headOnly || body === undefined || typeof body === 'string' || body instanceof Uint8Array) {
      response.end(headOnly ? undefined : body);
      return;
    }
    try {
      await pipeline(Readable.from(body, { objectMode: false }), response);
    } catch (error) {
      // A player cancels its request when it seeks, which is no error. After a real error, the connection is closed, so
      // that the client notices that the answer is incomplete.
      if (codeOf(error) !== 'ERR_STREAM_PREMATURE_CLOSE') log('tavlo: local origin', error);
      response.destroy();
    }
  }

  /** Keeps all files of the interface in memory, because an update can replace them while the program is running. */
  async function keepInterface() {
    const files = await readdir(interfaceFolder, { recursive: true, withFileTypes: true });
    const paths = files.filter((one) => one.isFile()).map(({ parentPath, name }) => join(parentPath, name));
    kept = new Map(await Promise.all(paths.map(async (path) => [path, await readFile(path)] as const)));
  }

  async function serveInterface({ method, url }: OriginRequest): Promise<OriginAnswer> {
    const name = url.pathname === '/' ? 'index.html' : normalize(decodeURIComponent(url.pathname));
    const path = join(interfaceFolder, name);
    const body = kept ? kept.get(path) : await readFile(path).catch(() => undefined);
    if (!body) return { status: 404, headers: { 'Content-Type': 'text/plain' }, body: 'Not found' };
    if (method !== 'GET' && method !== 'HEAD') return { status: 405 };
    return {
      status: 200,
      headers: {
        'Content-Type': TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream',
        'Content-Length': String(body.length),
        // The build names these after their content.
        'Cache-Control': url.pathname.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
      },
      body,
    };
  }

  async function takeFile(request: IncomingMessage, response: ServerResponse, token: string) {
    const id = randomUUID();
    const path = join(workingFolder(), `posted-${id}`);
    const file = createWriteStream(path, { flags: 'wx', mode: 0o600 });
    try {
      await pipeline(request, file);
    } catch (error) {
      await rm(path, { force: true });
      throw error;
    }
    posted.set(id, { path, size: file.bytesWritten, type: request.headers['content-type'] ?? '', token });
    response.writeHead(200, PAGE_HEADERS).end(id);
  }

  function hasSecret(request: IncomingMessage): boolean {
    const cookies = (request.headers.cookie ?? '').split('; ');
    const given = cookies.find((cookie) => cookie.startsWith(`${SECRET_COOKIE}=`))?.slice(SECRET_COOKIE.length + 1);
    // Compared as bytes, because characters outside ASCII have more than one.
    const [guess, right] = [Buffer.from(given ?? ''), Buffer.from(secret)];
    return guess.length === right.length && timingSafeEqual(guess, right);
  }

  return {
    address: ORIGIN,
    secret,
    serve(path, answerer) {
      routes.set(path, answerer);
    },
    listen: () =>
      new Promise((resolve, reject) => {
        server.once('error', reject);
        server.listen(0, '127.0.0.1', () => {
          server.off('error', reject);
          resolve((server.address() as AddressInfo).port);
        });
      }),
    addEntry(name) {
      let stayEmpty = () => {};
      entries.set(
        name,
        new Promise((resolve) => {
          stayEmpty = resolve;
        }),
      );
      return { stayEmpty, remove: () => void entries.delete(name) };
    },
    addPage(page) {
      pages.set(page.token, page);
      unanswered.set(page.token, new Set());
      return {
        send: (frame) => sendTo(page, frame),
        remove() {
          pages.delete(page.token);
          missed.delete(page.token);
          unanswered.delete(page.token);
          sockets.get(page.token)?.terminate();
          for (const [id, file] of posted) {
            if (file.token !== page.token) continue;
            posted.delete(id);
            void rm(file.path, { force: true });
          }
        },
      };
    },
    close() {
      clearTimeout(keeping);
      for (const socket of sockets.values()) socket.terminate();
      server.close();
      server.closeAllConnections();
    },
  };
}

const PAGE_HEADERS = {
  // The browser's cache is not encrypted, and would keep a recording long after it was encrypted or deleted.
  'cache-control': 'no-store',
  'content-security-policy': CONTENT_POLICY,
  'x-content-type-options': 'nosniff',
  'referrer-policy': 'no-referrer',
  'cross-origin-resource-policy': 'same-origin',
};

/** Whether a request uses our host name and comes from one of our own pages, or from none. All others are refused. */
function isOurs({ headers }: IncomingMessage): boolean {
  return headers.host === ORIGIN_HOST && (headers.origin === undefined || headers.origin === ORIGIN);
}

/** Requests can contain anything. An address that can't be parsed becomes one that doesn't exist. */
const addressOf = ({ url = '/' }: IncomingMessage) => new URL(URL.canParse(url, ORIGIN) ? url : '/-', ORIGIN);

function refuse(response: ServerResponse, status: number, text: string) {
  response.writeHead(status, { ...PAGE_HEADERS, 'content-type': 'text/plain' }).end(text);
}

/** Lets an answer's own header replace ours, however its name is capitalised. */
function lowerCased(headers: Record<string, string> = {}): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
}
