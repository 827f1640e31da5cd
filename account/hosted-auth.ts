import { userError } from '../core/user-error';
import { requestJson, words } from './account-service';

/** The part of the client for the hosted authentication service (Supabase Auth) that we use. Tests replace it. */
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

/** Each account status waits until the service says whose a token is, so this gets little time. */
const READ_LIMIT_MS = 8_000;
const CHANGE_LIMIT_MS = 60_000;

/** Opens a client that doesn't store or refresh anything by itself. Only the session store does that. */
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

/** Exchanges a refresh token for new tokens. Each one works only once, so the caller must keep the answer. */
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
