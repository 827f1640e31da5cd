import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { requestWithRetry } from './request-with-retry';

vi.mock('node:timers/promises', () => ({ setTimeout: vi.fn(async () => {}) }));

const MINUTE_MS = 60_000;

test.each([
  ['an ordinary request', {}, '60', [MINUTE_MS]],
  ['a request that would have to wait too long', {}, '300', []],
  ['the upload of a file', { withFile: true }, '300', [5 * MINUTE_MS]],
  ['a request that must not be repeated', {}, '', []],
  ['a request that may be repeated', { repeatable: true }, '', [1000]],
])('waits as long as a busy service asks before it tries again: %s', async (_what, patience, retryAfter, pauses) => {
  vi.mocked(wait).mockClear();
  const busy = new Response(null, { status: 429, headers: retryAfter ? { 'Retry-After': retryAfter } : {} });
  const answers = [busy, new Response('done')];
  const { status } = await requestWithRetry(async () => answers.shift() as Response, patience);
  expect(vi.mocked(wait).mock.calls.map(([ms]) => ms)).toEqual(pauses);
  expect(status).toBe(pauses.length ? 200 : 429);
});
