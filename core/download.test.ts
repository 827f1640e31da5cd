import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { download } from './download';

const CONTENT = Buffer.from(Array.from({ length: 200_000 }, (_, index) => index % 251));

let answer: (request: IncomingMessage, response: ServerResponse) => void;
const server = createServer((request, response) => answer(request, response));
const folder = mkdtempSync(join(tmpdir(), 'download-'));
const path = join(folder, 'file');
let address = '';

beforeAll(async () => {
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
beforeEach(() => rmSync(path, { force: true }));
afterAll(() => {
  server.closeAllConnections();
  server.close();
  rmSync(folder, { recursive: true });
});

/** Has the server stop in the middle of the file until the connection is cut, and resume it afterwards. */
function halfOnce() {
  const asked: (string | undefined)[] = [];
  answer = ({ headers: { range } }, response) => {
    asked.push(range);
    const from = Number(/\d+/.exec(range ?? '')?.[0] ?? 0);
    response.writeHead(range ? 206 : 200, { 'Content-Length': CONTENT.length - from });
    if (range) return response.end(CONTENT.subarray(from));
    response.write(CONTENT.subarray(0, 120_000));
  };
  return asked;
}

test("resumes a download that was cut off, or starts again if the server can't resume it", async () => {
  const asked = halfOnce();
  const cut = (received: number) => received === 120_000 && server.closeAllConnections();
  await expect(download(address, path, { onProgress: cut })).rejects.toMatchObject({ code: 'DOWNLOAD_CUT_OFF' });
  const held = readFileSync(path).length;
  expect(held).toBeGreaterThan(0);
  const seen: number[] = [];
  await download(address, path, { resume: true, onProgress: (received, total) => seen.push(received / total) });
  expect(readFileSync(path).equals(CONTENT)).toBe(true);
  expect(asked).toEqual([undefined, `bytes=${held}-`]);
  expect(seen[0]).toBeGreaterThan(held / CONTENT.length);
  expect(seen.at(-1)).toBe(1);

  // A server that has no more bytes than were received before refuses the range, and is then asked for the whole file.
  answer = ({ headers: { range } }, response) => response.writeHead(range ? 416 : 200).end(range ? '' : CONTENT);
  await download(address, path, { resume: true });
  expect(readFileSync(path).equals(CONTENT)).toBe(true);
});

test.each([
  ['a server that never answers', () => {}, 'DOWNLOAD_STALLED'],
  [
    'a server that stops in the middle',
    (_: unknown, response: ServerResponse) => response.write('x'),
    'DOWNLOAD_STALLED',
  ],
  [
    'a server that falsely declares its content as compressed',
    (_: unknown, response: ServerResponse) =>
      response.writeHead(200, { 'Content-Encoding': 'gzip' }).end(CONTENT.subarray(0, 78_000)),
    // Some versions of Node report this as an error; in others, the body never ends.
    /DOWNLOAD_(CUT_OFF|STALLED)/,
  ],
  ['a missing file', (_: unknown, response: ServerResponse) => response.writeHead(404).end(), 'Download failed (404).'],
  ['an overloaded server', (_: unknown, response: ServerResponse) => response.writeHead(502).end(), 'DOWNLOAD_BUSY'],
  [
    'a file that has changed on the server',
    (_: unknown, response: ServerResponse) =>
      response.writeHead(302, { Location: '/', 'X-Linked-ETag': `"${'a'.repeat(64)}"` }).end(),
    'DOWNLOAD_REPLACED',
  ],
  [
    'an endless redirect',
    (_: unknown, response: ServerResponse) => response.writeHead(302, { Location: '/again' }).end(),
    'Too many redirects.',
  ],
])('%s ends the download', async (_, given, problem) => {
  answer = given;
  // Only the tests with a silent server need a short limit.
  const silenceLimitMs = String(problem).includes('STALLED') ? 300 : undefined;
  const options = { silenceLimitMs, sha256: 'b'.repeat(64) };
  const failure = await download(address, path, options).catch((error) => error);
  expect(`${failure.code} ${failure.message}`).toMatch(problem);
});

test('rejects a cancelled download with the given reason, and reports a full disk as such', async () => {
  answer = (_, response) => response.write('x');
  const leaving = new AbortController();
  const running = download(address, path, { signal: leaving.signal, onProgress: () => leaving.abort('left') });
  await expect(running).rejects.toBe('left');

  answer = (_, response) => response.end(CONTENT);
  await expect(download(address, '/dev/full')).rejects.toMatchObject({ code: 'DISK_FULL' });
  writeFileSync(path, '');
  await expect(download(address, join(path, 'below'))).rejects.toMatchObject({ code: 'ENOTDIR' });
});
