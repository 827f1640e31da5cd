import { expect, test } from 'vitest';
import {
  ACCOUNT_LIFETIME_MS,
  isFatalAuthError,
  readStoredSessions,
  savedAccountId,
  sessionFromAuth,
} from './session-record';

const NOW = 1_800_000_000_000;
const jwt = (claims: object) => `x.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.x`;
const stored = (id: string, more = {}) => ({
  access_token: jwt({ sub: id }),
  refresh_token: `r-${id}`,
  expires_at: 5,
  issued_at: NOW,
  user: { id },
  ...more,
});

test.each([
  ['one account', stored('a'), 'a'],
  ['an account whose id is only in its token', stored('a', { user: {} }), 'a'],
  [
    'several accounts, of which one is active',
    { activeUserId: 'b', accounts: { a: stored('a'), b: stored('b') } },
    'b',
  ],
  [
    'an active account that lacks a token, and a complete one',
    { activeUserId: 'b', accounts: { b: stored('b', { refresh_token: '' }), a: stored('a') } },
    'a',
  ],
  ['an account that signed in exactly 90 days ago', stored('a', { issued_at: NOW - ACCOUNT_LIFETIME_MS }), ''],
  ['an account that signed in a millisecond later', stored('a', { issued_at: NOW - ACCOUNT_LIFETIME_MS + 1 }), 'a'],
  ['an account without a sign-in time', stored('a', { issued_at: 0 }), 'a'],
  ['no tokens', { user: { id: 'a' } }, ''],
  ['an unknown format', 'text', ''],
])('tells who is signed in from a record with %s', (_name, value, userId) => {
  expect(savedAccountId(value, NOW)).toBe(userId);
});

test('starts the lifetime of a record from an older version now, and reports that it has to be stored', () => {
  const { bag, incomplete } = readStoredSessions(stored('a', { issued_at: undefined }), NOW);
  expect(bag.accounts.get('a')?.issued_at).toBe(NOW);
  expect(incomplete).toBe(true);
  expect(readStoredSessions(stored('a'), NOW).incomplete).toBe(false);
});

test('keeps only those parts of an answer that the program shows', () => {
  const answer = {
    access_token: jwt({ sub: 'a', email: 'a@x.test' }),
    refresh_token: 'r',
    expires_in: '60',
    user: { user_metadata: { name: ' Ann ', picture: 'http://x.test/p', avatar: 'https://x.test/a', phone: '1' } },
  };
  expect(sessionFromAuth(answer, 7, NOW)).toEqual({
    access_token: answer.access_token,
    refresh_token: 'r',
    expires_at: NOW / 1000 + 60,
    issued_at: 7,
    user: {
      id: 'a',
      email: 'a@x.test',
      user_metadata: {
        avatar_url: 'https://x.test/a',
        full_name: 'Ann',
        given_name: '',
        family_name: '',
        display_name: '',
      },
    },
  });
});

test.each([
  [{ status: 401 }, true],
  [{ statusCode: '403' }, true],
  [{ status: 500, message: 'Session 12 does not exist' }, true],
  [new Error('Invalid Refresh Token: Already Used'), true],
  [{ status: 401, message: 'Invalid API key' }, false],
  [{ status: 429, message: 'Too many sessions' }, false],
  [new Error('fetch failed'), false],
  [null, false],
])('%j ends the sign-in: %s', (error, fatal) => {
  expect(isFatalAuthError(error)).toBe(fatal);
});
