import { afterEach, expect, test, vi } from 'vitest';
import { loadReferralCache, saveReferralCache, shareViaUrl } from './referral';

afterEach(() => vi.unstubAllGlobals());

test('passes the complete link to the service that shares it', () => {
  const link = 'https://tavlo.example/r/a b?x=1&y=2';
  for (const app of ['teams', 'slack', 'whatsapp'] as const) {
    expect([...new URL(shareViaUrl(app, link)).searchParams.values()]).toEqual(
      Array(app === 'teams' ? 2 : 1).fill(link),
    );
    expect(shareViaUrl(app, ' ')).toBe('');
  }
});

test('returns the stored link only to its user, and none if the storage is damaged', () => {
  let stored: string | null = null;
  vi.stubGlobal('localStorage', {
    getItem: () => stored,
    setItem: (_: string, text: string) => {
      stored = text;
    },
  });
  const record = { userId: 'amira', code: 'a7', link: '', display: 'x/r/a7', friendsJoined: 1, friendsPaid: 0 };
  saveReferralCache(record);
  expect([loadReferralCache('amira'), loadReferralCache('tom'), loadReferralCache('')]).toEqual([record, null, null]);
  stored = '{';
  expect(loadReferralCache('amira')).toBeNull();
});
