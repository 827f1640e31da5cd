import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { hostname } from 'node:os';
import { expect, test, vi } from 'vitest';
import { beforeSend, redactObject, redactString } from '../core/pii';
import { childModule } from '../tests/child-module';
import { crashReportsEnabled, startCrashReports } from './crash-reports';

test.each([
  ['mail ann.lee@mail.test from 192.168.1.20', 'mail [redacted-email] from [redacted-ip]'],
  ['key sk-ant-abcd1234_x, sk-0123456789abcdefgh', 'key [redacted-key], [redacted-key]'],
  ['a task-0123456789abcdefgh', 'a task-0123456789abcdefgh'],
  ['authorization: bearer abc.def-1==', 'authorization: Bearer [redacted-key]'],
  ['at 12:30:05, version 1.2.3.4 or v1.2.3.4', 'at [redacted-ip], version [redacted-ip] or v1.2.3.4'],
  ['open /Users/ann/Movies/a.mp4 now', 'open [redacted-path] now'],
  ['open C:\\Users\\ann\\a.mp4', 'open C:[redacted-path]'],
  ['(/etc/passwd) file=/var/x "/tmp/y"', '([redacted-path]) file=[redacted-path] "[redacted-path]"'],
  ["open '/media/ann/My Disk/Meetings/Dana-s-pay/notes.md'", "open '[redacted-path]'"],
  ["rename '/srv/Ann's talk.mp4' -> 'D:\\Films\\Ann.mp4'", "rename '[redacted-path]' -> '[redacted-path]'"],
  ['/data/Meetings/Pay_2026-01-02/audio.webm: no such file', '[redacted-path] no such file'],
  ["/media/ann/Ann's New Disk/Meetings/Pay/audio.webm: Input/output error", '[redacted-path] Input/output error'],
  [
    'copy C:\\Users\\Ann Lee\\My Films\\a.mp4 -> /data/Pay talk.mp4: no',
    'copy C:[redacted-path] -> [redacted-path]: no',
  ],
  ['GET https://ann:pw@a.test/x?code=1&ann#t', 'GET https://a.test/x?code=[redacted]&[redacted]#[redacted]'],
  ['murri://media/?path=%2Fhome%2Fann', 'murri://media/?path=[redacted]'],
])('%j is reported as %j', (text, reported) => {
  expect(redactString(text)).toBe(reported);
});

test('redacts a message that contains a picture without delay', () => {
  // A search that starts again at each character takes minutes.
  const picture = 'iVBOR.w0KGgo'.repeat(50_000);
  expect(redactString(`${picture} of ann@example.com`)).toBe(`${picture} of [redacted-email]`);
});

test('hides fields with personal names whatever they contain, and handles circular references', () => {
  const frame = { filename: '/a.js', lineno: 3 };
  const given: Record<string, unknown> = { Title: { a: 1 }, token: 5, email: '', userId: 'u1', frames: [frame, frame] };
  given.self = { given };
  expect(redactObject(given)).toEqual({
    Title: '[redacted]',
    token: '[redacted]',
    email: '',
    userId: 'u1',
    frames: [
      { filename: '[redacted]', lineno: 3 },
      { filename: '[redacted]', lineno: 3 },
    ],
    self: { given: '[redacted]' },
  });
  expect(frame.filename).toBe('/a.js');
});

test.each([
  ['https://a.test/auth/callback?code=1', undefined],
  ['https://a.test/me', undefined],
  ['https://a.test/meetings/1', 'body'],
])('a request to %s is reported with the body %j', (url, data) => {
  const request = { url, data: 'body', cookies: { a: 'b' }, headers: { a: 'b' }, query_string: 'code=1' };
  const { user, request: sent } = beforeSend({ user: { id: '1' }, request });
  expect(user).toEqual({});
  expect(sent).toEqual({ url: url.replace('code=1', 'code=[redacted]'), ...(data ? { data } : {}) });
});

test.each([
  [{ SENTRY_DSN: ' ' }, false],
  [{ SENTRY_DSN: 'http://a@b.test/1', SENTRY_ENABLED: 'false' }, true],
  [{ SENTRY_DSN: 'http://a@b.test/1', SENTRY_ENABLED: '0' }, false],
  [{ SENTRY_DSN: 'http://a@b.test/1', MURRI_CRASH_REPORTS: '0' }, false],
])('with %j reports are on: %s', (environment, on) => {
  expect(crashReportsEnabled(environment)).toBe(on);
});

test("switches reports as the environment says, and only logs an error if the client doesn't start", async () => {
  const environment: Record<string, string | undefined> = { SENTRY_DSN: 'http://a@b.test/1' };
  const log = vi.fn();
  const load = async () => {
    throw new Error('not installed');
  };
  await startCrashReports({ environment, load, log });
  expect([environment.MURRI_CRASH_REPORTS, log.mock.calls[0]?.[0]]).toEqual(['1', 'crash reports']);
  delete environment.SENTRY_DSN;
  await startCrashReports({ environment, load, log });
  expect([environment.MURRI_CRASH_REPORTS, log.mock.calls.length]).toEqual([undefined, 1]);
});

test('reports a real crash, but nothing about the user', async () => {
  let received = '';
  const service = createServer(async (request, response) => {
    for await (const piece of request) received += piece;
    response.end('{}');
  });
  await new Promise<void>((listening) => service.listen(0, '127.0.0.1', listening));
  vi.stubEnv('SENTRY_DSN', `http://key@127.0.0.1:${(service.address() as AddressInfo).port}/1`);
  const program = await childModule('tests/send-crash-report.ts');
  try {
    const [code] = await once(program.start('zebra'), 'exit');
    expect(code).not.toBe(0);
  } finally {
    vi.unstubAllEnvs();
    service.close();
    program.remove();
  }
  expect(received).toContain('Upload of [redacted-email] failed with [redacted-key]');
  expect(received).toContain('Could not read [redacted-path]');
  expect(received).toContain('"tavlo_area":"meeting-finish"');
  expect(received).toContain('"release":"1.2.3"');
  for (const personal of ['zebra', hostname()]) expect(received).not.toContain(personal);
});
