import { createReadStream, statSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createOwnServer } from '../../platform/own-connection';

export type ServiceName =
  'accountApi' | 'webConsole' | 'hostedAi' | 'hostedAuth' | 'modelHub' | 'calendarHosts' | 'adService' | 'slack';

export type Call = {
  method: string;
  url: URL;
  params: Record<string, string>;
  request: IncomingMessage;
  header(name: string): string;
  cookie(name: string): string;
  json(): Promise<Record<string, unknown>>;
  form(): Promise<URLSearchParams>;
};

export type Answer = {
  status?: number;
  headers?: Record<string, string | string[]>;
  json?: unknown;
  html?: string;
  stream?: Readable;
};

/** A `*` at the end of a path matches the rest of it, slashes included. */
export type Route = [method: string, path: string, answer: (call: Call) => Answer | Promise<Answer>];

/** An answer that refuses a request. It can be thrown from wherever the reason is found. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly fields: Record<string, unknown> = { error: message },
  ) {
    super(message);
  }
}

/**
 * Reads a form that was sent by a page of the same service. Pages from elsewhere must not act in the name of their
 * visitors.
 */
export function formOfOwnPage(call: Call): Promise<URLSearchParams> {
  if (call.header('origin') === `http://${call.header('host')}`) return call.form();
  throw new Refusal(403, 'This form does not belong to the page.');
}

/** A failure that a test causes for certain requests. */
export type Disturbance = {
  service?: ServiceName;
  method?: string;
  /** The path, or its beginning when it ends in `*`. */
  path: string;
  /** The request is carried out as usual, but its answer arrives this much later. */
  delayMs?: number;
  /** The same, but the answer waits until this has settled. */
  until?: Promise<unknown>;
  /** The request is neither carried out nor answered. */
  silent?: boolean;
  /** The connection breaks after this many bytes of a file. */
  cutAfterBytes?: number;
  /** Sent as the answer, without carrying out the request. */
  status?: number;
  answer?: unknown;
  /** Sent as a web page, like the error of a proxy, a filter or a gateway. */
  page?: string;
  headers?: Record<string, string>;
  /** How many requests are affected. By default, all of them. */
  times?: number;
};

type SeenCall = { service: ServiceName; method: string; path: string };

/**
 * Creates the failures and the list of requests so far, which all services share. Bodies and headers aren't kept,
 * because they contain secrets.
 */
export function createTraffic(given: Disturbance[] = []) {
  const disturbances = new Set(given.map((disturbance) => ({ ...disturbance })));
  const calls: SeenCall[] = [];
  return {
    calls,
    disturb(disturbance: Disturbance) {
      const added = { ...disturbance };
      disturbances.add(added);
      return () => void disturbances.delete(added);
    },
    enter(call: SeenCall): Disturbance | undefined {
      calls.push(call);
      if (calls.length > 1000) calls.shift();
      for (const disturbance of disturbances) {
        const { service = call.service, method = call.method, path } = disturbance;
        const hit = path.endsWith('*') ? call.path.startsWith(path.slice(0, -1)) : call.path === path;
        if (!hit || service !== call.service || method !== call.method) continue;
        if (disturbance.times !== undefined) {
          disturbance.times -= 1;
          if (disturbance.times <= 0) disturbances.delete(disturbance);
        }
        return disturbance;
      }
    },
  };
}

type Traffic = ReturnType<typeof createTraffic>;

const BODY_LIMIT = 1024 * 1024;

async function readBody(request: IncomingMessage): Promise<string> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request) {
    size += piece.length;
    if (size > BODY_LIMIT) throw new Refusal(413, 'The request is too large.');
    pieces.push(piece);
  }
  return Buffer.concat(pieces).toString('utf8');
}

function matchPath(pattern: string, path: string): Record<string, string> | null {
  const wanted = pattern.split('/');
  const given = path.split('/');
  const params: Record<string, string> = {};
  for (const [index, part] of wanted.entries()) {
    if (part === '*') return { ...params, rest: given.slice(index).join('/') };
    const value = given[index];
    if (value === undefined) return null;
    if (part.startsWith(':') && value) params[part.slice(1)] = value;
    else if (part !== value) return null;
  }
  return given.length === wanted.length ? params : null;
}

function readCall(request: IncomingMessage, url: URL, params: Record<string, string>): Call {
  const header = (name: string) => String(request.headers[name] ?? '');
  return {
    method: request.method ?? 'GET',
    url,
    params,
    request,
    header,
    cookie: (name) =>
      header('cookie')
        .split(/;\s*/)
        .find((entry) => entry.startsWith(`${name}=`))
        ?.slice(name.length + 1) ?? '',
    async json() {
      const content = await readBody(request);
      try {
        const value: unknown = JSON.parse(content || '{}');
        if (typeof value === 'object' && value !== null && !Array.isArray(value))
          return value as Record<string, unknown>;
      } catch {
        // Invalid JSON is refused below.
      }
      throw new Refusal(400, 'The request holds no JSON record.');
    },
    form: async () => new URLSearchParams(await readBody(request)),
  };
}

async function send(response: ServerResponse, { status = 200, headers = {}, json, html, stream }: Answer) {
  const type = html !== undefined ? 'text/html; charset=utf-8' : 'application/json';
  const typed = stream || status === 204 || status === 303 ? {} : { 'Content-Type': type };
  response.writeHead(status, { 'Cache-Control': 'no-store', ...typed, ...headers });
  if (stream) await pipeline(stream, response);
  else if (html !== undefined) response.end(html);
  else response.end(json === undefined ? '' : JSON.stringify(json));
}

/** Returns a file on disk, or the part of it that was requested. */
export function fileAnswer(call: Call, file: string, headers: Record<string, string> = {}): Answer {
  const { size } = statSync(file);
  const common = { 'Accept-Ranges': 'bytes', ...headers };
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(call.header('range')) ?? [];
  const start = Number(from ?? 0);
  const end = to ? Math.min(Number(to), size - 1) : size - 1;
  if (from === undefined || start > end) {
    return { headers: { ...common, 'Content-Length': String(size) }, stream: createReadStream(file) };
  }
  const part = { 'Content-Length': String(end - start + 1), 'Content-Range': `bytes ${start}-${end}/${size}` };
  return { status: 206, headers: { ...common, ...part }, stream: createReadStream(file, { start, end }) };
}

function cutOff(whole: Readable, bytes: number): Readable {
  return Readable.from(
    (async function* () {
      let left = bytes;
      for await (const piece of whole) {
        yield piece.subarray(0, left);
        left -= piece.length;
        if (left <= 0) throw new Error('The connection was cut.');
      }
    })(),
  );
}

export type Service = { address: string; close(): Promise<void> };

/** Serves the routes on the loopback interface. Requests must name exactly this address. */
export async function serve(name: ServiceName, port: number, routes: Route[], traffic: Traffic): Promise<Service> {
  const timers = new Set<NodeJS.Timeout>();

  async function answer(request: IncomingMessage, response: ServerResponse) {
    // Requests with any other host name come from a foreign web page whose domain leads to this computer.
    const host = request.headers.host ?? '';
    if (!/^(127\.0\.0\.1|localhost)(:\d+)?$/.test(host) || !URL.canParse(request.url ?? '', `http://${host}`)) {
      return send(response, { status: 400, json: { error: 'This address is not served here.' } });
    }
    const url = new URL(request.url ?? '', `http://${host}`);
    const method = request.method ?? 'GET';
    const fault = traffic.enter({ service: name, method, path: url.pathname });
    if (fault?.silent) return;
    let reply: Answer;
    if (fault?.status) {
      reply = { status: fault.status, headers: fault.headers, html: fault.page, json: fault.answer ?? {} };
    } else reply = await carryOut(request, url, method);
    await fault?.until;
    if (fault?.delayMs) {
      await new Promise<void>((resolve) => {
        const timer = setTimeout(() => {
          timers.delete(timer);
          resolve();
        }, fault.delayMs);
        timers.add(timer);
      });
    }
    if (fault?.cutAfterBytes !== undefined && reply.stream) reply.stream = cutOff(reply.stream, fault.cutAfterBytes);
    await send(response, reply);
  }

  async function carryOut(request: IncomingMessage, url: URL, method: string): Promise<Answer> {
    try {
      for (const [wanted, pattern, handler] of routes) {
        const params = wanted === method ? matchPath(pattern, url.pathname) : null;
        if (params) return await handler(readCall(request, url, decodeAll(params)));
      }
      throw new Refusal(404, 'There is nothing at this address.');
    } catch (error) {
      if (error instanceof Refusal) return { status: error.status, json: error.fields };
      // Programs cancel an upload by closing the connection.
      if ((error as { code?: string }).code !== 'ECONNRESET')
        console.error(`${name}: ${method} ${url.pathname}`, error);
      return { status: 500, json: { error: 'The service failed. Try again.' } };
    }
  }

  // Only programs of the same user may connect, because passwords pass through here, and the inbox contains recovery
  // codes.
  const server = createOwnServer((request, response) => {
    response.on('error', () => {});
    answer(request, response).catch(() => response.destroy());
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  server.on('error', (error) => console.error(name, error));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise((resolve) => {
        for (const timer of timers) clearTimeout(timer);
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

function decodeAll(params: Record<string, string>) {
  try {
    return Object.fromEntries(Object.entries(params).map(([name, value]) => [name, decodeURIComponent(value)]));
  } catch {
    throw new Refusal(400, 'This address cannot be read.');
  }
}
