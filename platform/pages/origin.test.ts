import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { type PostedFile, pathOfPosted } from '../../core/posted-file';
import { setWorkingFolders, workingFolder } from '../../core/working-folder';
import type { PlatformWindow } from '../index';
import { createOriginServer, type OriginServer } from './origin';
import type { PageFrame } from './page-frames';
import { createPageLink } from './page-link';
import { decode, encode } from './wire';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-origin-'));
let origin: OriginServer;
let port: number;
const received: PageFrame[] = [];

beforeAll(async () => {
  setWorkingFolders(folder);
  mkdirSync(join(folder, 'dist'));
  writeFileSync(join(folder, 'dist', 'index.html'), '<title>Tavlo</title>');
  writeFileSync(join(folder, 'secret.txt'), 'private');
  origin = createOriginServer({ interfaceFolder: join(folder, 'dist'), log: () => {} });
  port = await origin.listen();
  for (const token of ['one', 'two']) {
    origin.addPage({ token, window: () => ({ id: 1 }) as PlatformWindow, received: (frame) => received.push(frame) });
  }
});
afterAll(() => {
  origin.close();
  rmSync(folder, { recursive: true });
});

const ours = () => ({ host: 'tavlo.localhost', cookie: `tavlo=${origin.secret}` });
type Headers = Record<string, string>;

function ask(path: string, headers: Headers, { method = 'GET', body = '' } = {}) {
  return new Promise<{ status?: number; headers: Headers; text: string }>((resolve, reject) => {
    const asked = request({ port, host: '127.0.0.1', path, method, headers }, async (answer) => {
      const pieces = await answer.toArray().catch(() => ['cut off']);
      resolve({ status: answer.statusCode, headers: answer.headers as Headers, text: pieces.join('') });
    });
    asked.on('error', reject).end(body);
  });
}

test('serves the interface to our own pages, with a strict policy and without access for other origins', async () => {
  const { status, headers, text } = await ask('/?view=main', { ...ours(), origin: 'http://tavlo.localhost' });
  expect([status, text]).toEqual([200, '<title>Tavlo</title>']);
  expect(headers['content-security-policy']).toContain("default-src 'self'");
  expect(headers).not.toHaveProperty('access-control-allow-origin');
});

test.each<[string, () => Headers, string?]>([
  ['another program without the secret', () => ({ host: 'tavlo.localhost' })],
  ['a guessed secret', () => ({ ...ours(), cookie: 'tavlo=guess' })],
  ['a foreign domain that resolves to this computer', () => ({ ...ours(), host: `evil.example:${port}` })],
  ['the plain IP address', () => ({ ...ours(), host: `127.0.0.1:${port}` })],
  ['a foreign page', () => ({ ...ours(), origin: 'https://evil.example' })],
  ['a page without an origin', () => ({ ...ours(), origin: 'null' })],
  ['an unknown window address', () => ({ host: 'tavlo.localhost' }), '/window/guess'],
  ['a posted file that belongs to no window', ours, '/posted'],
])('refuses %s', async (_who, headers, path = '/') => {
  expect((await ask(path, headers())).status).toBe(403);
});

test('serves nothing outside the interface folder', async () => {
  for (const path of ['/../secret.txt', '/%2e%2e/secret.txt', '/..%2fsecret.txt', '//x/../../secret.txt']) {
    expect((await ask(path, ours())).text).not.toContain('private');
  }
});

test('keeps serving the old pages when an update replaces their files', async () => {
  const put = (name: string) => writeFileSync(join(folder, 'dist', name), 'new');
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  await connects('one', { ...ours(), origin: 'http://tavlo.localhost' });
  vi.runAllTimers();
  vi.useRealTimers();
  // Waits until all files are in memory. New ones are no longer found then.
  let added = 0;
  await vi.waitFor(async () => {
    added += 1;
    put(`${added}.js`);
    expect((await ask(`/${added}.js`, ours())).status).toBe(404);
  });
  put('index.html');
  expect((await ask('/', ours())).text).toBe('<title>Tavlo</title>');
});

const connects = (token: string, headers: Headers) =>
  new Promise<boolean>((resolve) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/bridge?window=${token}`, { headers });
    socket.on('open', () => {
      resolve(true);
      socket.close();
    });
    socket.on('error', () => resolve(false));
  });

test.each<[string, boolean, string, () => Headers]>([
  ['the page of a window', true, 'one', () => ({ ...ours(), origin: 'http://tavlo.localhost' })],
  ['an unknown window token', false, 'guess', () => ({ ...ours(), origin: 'http://tavlo.localhost' })],
  ['a foreign page', false, 'one', () => ({ ...ours(), origin: 'https://evil.example' })],
  ['a program that sends no origin', false, 'one', ours],
  // During an upgrade, nothing would catch an exception.
  [
    'a guessed secret with a letter outside ASCII',
    false,
    'one',
    () => ({ ...ours(), origin: 'http://tavlo.localhost', cookie: `tavlo=é${origin.secret.slice(1)}` }),
  ],
  ['a page without the secret', false, 'one', () => ({ host: 'tavlo.localhost', origin: 'http://tavlo.localhost' })],
])('the bridge socket is open to %s: %s', async (_who, allowed, token, headers) => {
  expect(await connects(token, headers())).toBe(allowed);
});

test('gives a posted file only to the window that posted it', async () => {
  const posted = await ask('/posted', { ...ours(), 'x-tavlo-window': 'one' }, { method: 'POST', body: 'video' });
  const frame = { kind: 'request', id: 1, channel: 'save-export', values: [new Blob()] } as const;
  const say = async (token: string) => {
    const headers = { ...ours(), origin: 'http://tavlo.localhost' };
    const socket = new WebSocket(`ws://127.0.0.1:${port}/bridge?window=${token}`, { headers });
    await new Promise((resolve) => socket.on('open', resolve));
    socket.send(encode(frame, new Map([[frame.values[0], posted.text]])));
    return socket;
  };
  const thief = await say('two');
  await new Promise((resolve) => thief.on('close', resolve));
  expect(received).toEqual([]);

  const owner = await say('one');
  await vi.waitFor(() => expect(received).toHaveLength(1));
  const [file] = (received[0] as unknown as { values: [PostedFile] }).values;
  expect([readFileSync(pathOfPosted(file), 'utf8'), file.size, readdirSync(workingFolder()).length]).toEqual([
    'video',
    5,
    1,
  ]);
  owner.close();
});

test('sends a page what it has missed while it was disconnected', async () => {
  const page = origin.addPage({ token: 'cut', window: () => ({ id: 1 }) as PlatformWindow, received: () => {} });
  const headers = { ...ours(), origin: 'http://tavlo.localhost' };
  const told: string[] = [];
  const connect = async () => {
    const line = new WebSocket(`ws://127.0.0.1:${port}/bridge?window=cut`, { headers });
    line.on('message', (data) => told.push((decode(data.toString()) as { channel: string }).channel));
    await new Promise((resolve) => line.on('open', resolve));
    return line;
  };
  const tell = (channel: string) => page.send({ kind: 'event', channel, values: [] });
  (await connect()).terminate();
  // Waits until the server has noticed that.
  await new Promise((resolve) => setTimeout(resolve, 200));
  for (const channel of ['recorder-status', 'voice-levels']) tell(channel);
  const line = await connect();
  await vi.waitFor(() => expect(told).toEqual(['recorder-status', 'voice-levels']));
  line.close();
  page.remove();
});

/** Opens a page whose requests are answered by this function. Returns its link and its connections. */
function openPage(token: string, answerTo: (channel: string) => unknown) {
  origin.addPage({
    token,
    window: () => ({ id: 1 }) as PlatformWindow,
    received: async (frame, answer) => {
      const { id, channel } = frame as { id: number; channel: string };
      const value = answerTo(channel);
      answer({ kind: 'reply', id, value: value instanceof Promise ? await value : value });
    },
  });
  const lines: WebSocket[] = [];
  class PageSocket extends WebSocket {
    constructor(address: string) {
      super(address.replace('tavlo.localhost', `127.0.0.1:${port}`), {
        headers: { ...ours(), origin: 'http://tavlo.localhost' },
      });
      lines.push(this);
    }
  }
  vi.stubGlobal('location', { host: 'tavlo.localhost' });
  vi.stubGlobal('WebSocket', PageSocket);
  // Otherwise the page would keep reconnecting.
  onTestFinished(() => void vi.stubGlobal('WebSocket', class {}));
  return { page: createPageLink({ token }), lines };
}

test('sends a long list completely, and lets other answers overtake it', async () => {
  const list = Array.from({ length: 1_001 }, (_, index) => [index]);
  const { page } = openPage('list', (channel) => (channel === 'list' ? list : channel));
  const answers: unknown[] = [];
  await Promise.all(['list', 'short'].map((name) => page.request(name, []).then((answer) => answers.push(answer))));
  expect(answers).toEqual(['short', list]);
});

test('answers a page whose computer slept while its recording was saved, and tells it which request was lost', async () => {
  let save = (_saved: string) => {};
  const saving = new Promise<string>((resolve) => {
    save = resolve;
  });
  const { page, lines } = openPage('asleep', () => saving);
  const saved = page.request('finish-recording', []);
  await vi.waitFor(() => expect(lines[0]?.readyState).toBe(WebSocket.OPEN));
  const [line] = lines as [WebSocket];
  // The computer falls asleep before this request leaves the browser.
  line.send = () => line.terminate();
  const lost = page.request('list-recordings', []);
  await expect(lost).rejects.toThrow('The connection to Tavlo was lost.');
  save('in the library');
  expect(await saved).toBe('in the library');
});

test('streams an answer, stops when the client has left, and cuts the connection after an error', async () => {
  let ended = false;
  origin.serve('/media', async ({ url, signal }) => ({
    status: 206,
    headers: { 'Content-Type': 'video/webm' },
    body: (async function* () {
      try {
        for (let piece = 0; ; piece += 1) {
          if (url.searchParams.has('fail') && piece === 2) throw new Error('damaged');
          if (signal.aborted) return;
          yield Buffer.alloc(65_536);
          await new Promise((resolve) => setTimeout(resolve, 1));
        }
      } finally {
        ended = true;
      }
    })(),
  }));
  expect((await ask('/media?fail', ours())).text).toBe('cut off');

  ended = false;
  await new Promise<void>((resolve) => {
    const asked = request({ port, path: '/media', headers: ours() }, (answer) => {
      answer.once('data', () => {
        asked.destroy();
        resolve();
      });
    });
    asked.on('error', () => {}).end();
  });
  await vi.waitFor(() => expect(ended).toBe(true));
});
