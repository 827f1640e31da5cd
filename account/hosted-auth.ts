import { userError } from '../core/user-error';
import { requestJson, words } from './account-service';

/**
 * The hosted authentication service (Supabase Auth). Only the part of its client that is used, so that a test can
 * stand in for it.
 */
export type HostedAuthClient = {
  setSession(pair: { access_token: string; refresh_token: string }): Promise<HostedSessionAnswer>;
  exchangeCodeForSession(code: string): Promise<HostedSessionAnswer>;
  signOut(options: { scope: 'local' }): Promise<unknown>;
  mfa?: {
    getAuthenticatorAssuranceLevel?(accessToken: string): Promise<{
      data: { currentLevel: string | null; nextLevel: string | null } | null;
      error: unknown;
    }>;
  };
};

type HostedSessionAnswer = { data: { session: unknown } | null; error: unknown };

export type HostedService = { url: string; publicKey: string };

/** Reading who a token belongs to holds up every account status, so it gets little time. */
const READ_LIMIT_MS = 8_000;
const CHANGE_LIMIT_MS = 60_000;

/** A client that keeps and refreshes nothing by itself: the session store alone does. */
export async function openHostedClient({ url, publicKey }: HostedService): Promise<HostedAuthClient> {
  if (!url || !publicKey) {
    throw userError('ACCOUNT_NOT_CONFIGURED', 'Add SUPABASE_URL and SUPABASE_ANON_KEY to enable accounts.');
  }
  const { GoTrueClient } = await import('@supabase/auth-js');
  return new GoTrueClient({
    url: `${url.replace(/\/$/, '')}/auth/v1`,
    headers: { apikey: publicKey, Authorization: `Bearer ${publicKey}` },
    persistSession: false,
    autoRefreshToken: false,
    detectSessionInUrl: false,
    fetch: (address, options = {}) => {
      const limitMs = (options.method ?? 'GET') === 'GET' ? READ_LIMIT_MS : CHANGE_LIMIT_MS;
      return fetch(address, { ...options, signal: AbortSignal.timeout(limitMs) });
    },
  });
}

/** Changes a refresh token for new tokens. Each one works once, so the caller must keep the answer. */
export async function refreshHostedTokens({ url, publicKey }: HostedService, refreshToken: string) {
  const { ok, status, answer } = await requestJson(`${url.replace(/\/$/, '')}/auth/v1/token?grant_type=refresh_token`, {
    method: 'POST',
    headers: { apikey: publicKey, Authorization: `Bearer ${publicKey}` },
    body: { refresh_token: refreshToken },
    timeoutMs: CHANGE_LIMIT_MS,
  });
  if (ok && answer.access_token) return answer;
  const message = words(answer, 'error_description', 'msg', 'message', 'error') || 'The sign-in was not renewed.';
  throw Object.assign(new Error(message), { status });
}
