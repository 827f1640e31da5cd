/** Access to the user's account at an outside provider, by OAuth 2: signing in with a code, and staying signed in. */

import { randomBytes } from 'node:crypto';
import { told } from '../core/told-failures';
import { type UserError, userError } from '../core/user-error';
import type { OAuthTokens } from './account-state';
import { base64Url, isLeftOut, listenForCode, type NeededScope, pkcePair } from './oauth-loopback';

const REQUEST_LIMIT_MS = 15_000;
/** How long to leave a provider alone that has received too many requests, unless it says so itself. */
export const DEFAULT_BACKOFF_MS = 60_000;
const LONGEST_REST_MS = 15 * 60_000;
/** Access that expires sooner could expire during the request. */
const FRESH_FOR_MS = 60_000;

type Sent = { token?: string; headers?: Record<string, string>; form?: Record<string, string> };
type Refused = {
  status: number;
  /** How long the provider wants no further request. Code that asks it regularly has to respect this. */
  restMs: number;
};
export type ProviderAnswer<Answer> = Refused & { ok: boolean; answer: Partial<Answer> };
export type ProviderError = UserError & Partial<Refused>;

/**
 * Sends a form, or a GET request without one. Throws an error with the given sentence if the provider can't be reached
 * or doesn't answer in JSON.
 */
export async function askProvider<Answer>(
  address: string,
  { token, headers = {}, form }: Sent,
  failed: string,
): Promise<ProviderAnswer<Answer>> {
  let restMs = 0;
  try {
    const response = await fetch(address, {
      method: form ? 'POST' : 'GET',
      headers: { Accept: 'application/json', ...(token && { Authorization: `Bearer ${token}` }), ...headers },
      ...(form && { body: new URLSearchParams(form) }),
      signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
    });
    restMs = restAfter(response);
    const answer = ((await response.json()) ?? {}) as Partial<Answer>;
    return { ok: response.ok, status: response.status, restMs, answer };
  } catch (cause) {
    throw Object.assign(userError('PROVIDER_UNREACHABLE', failed, cause), { restMs });
  }
}

function restAfter({ status, headers }: Response): number {
  const given = Number(headers.get('retry-after') ?? Number.NaN) * 1000;
  if (given > 0) return Math.min(given, LONGEST_REST_MS);
  return status === 429 ? DEFAULT_BACKOFF_MS : 0;
}

export const providerRefusedError = (
  { status, restMs }: Refused,
  sentence: string,
  code = 'PROVIDER_REFUSED',
): ProviderError => Object.assign(userError(code, sentence), { status, restMs });

type TokenAnswer = {
  access_token: string;
  refresh_token: string;
  expires_in: number;
  error: string;
  error_description: string;
  /** What was granted, separated by spaces. */
  scope: string;
};

export type TokenRequest = {
  address: string;
  form: Record<string, string>;
  /** The error message if the provider gives none. */
  failed: string;
  needed?: NeededScope;
  now?: () => number;
};

/** Exchanges a code or a refresh token for access. If the provider refuses, the error has its code and words. */
export async function askForTokens({
  address,
  form,
  failed,
  needed,
  now = Date.now,
}: TokenRequest): Promise<OAuthTokens> {
  const response = await askProvider<TokenAnswer>(address, { form }, failed);
  const { ok, answer } = response;
  if (!ok || !answer.access_token) {
    throw providerRefusedError(response, answer.error_description || answer.error || failed, answer.error);
  }
  if (needed && isLeftOut(needed, answer.scope)) throw needed.otherwise;
  return {
    accessToken: answer.access_token,
    // Many providers leave the refresh token as it is, and don't repeat it.
    refreshToken: answer.refresh_token || form.refresh_token || '',
    expiresAt: now() + (answer.expires_in ?? 3600) * 1000,
    email: '',
    clientId: form.client_id,
    scope: form.scope,
  };
}

/** Returns the form that asks for new access. */
export const refreshTokenForm = ({ refreshToken, clientId }: OAuthTokens) => ({
  refresh_token: refreshToken,
  grant_type: 'refresh_token',
  ...(clientId && { client_id: clientId }),
});

export const isFresh = ({ accessToken, expiresAt }: OAuthTokens, now: number) =>
  accessToken !== '' && expiresAt > now + FRESH_FOR_MS;

/**
 * Asks with the current access, and renews it once if the provider refuses it. Access can end early because the user
 * has revoked it or our clock was wrong.
 */
export async function requestWithAccessToken<Result>(
  held: OAuthTokens | null,
  renew: () => Promise<OAuthTokens>,
  ask: (accessToken: string) => Promise<Result>,
): Promise<Result> {
  if (!held) return ask((await renew()).accessToken);
  try {
    return await ask(held.accessToken);
  } catch (error) {
    if ((error as ProviderError).status !== 401) throw error;
    return ask((await renew()).accessToken);
  }
}

/** The words by which providers say that the user has to sign in again. */
const SIGN_IN_AGAIN = /expired or revoked|invalid_grant|invalid_client|unauthorized_client|needs reconnecting|aadsts/i;
const TRY_LATER = ['temporarily_unavailable', 'server_error'];

/** Whether the user has to sign in again. Providers with a temporary problem can say similar things. */
export function accessRevoked(error: unknown): boolean {
  const { code = '', status = 0, message = String(error) } = (error ?? {}) as Partial<UserError>;
  if (status === 429 || status >= 500 || TRY_LATER.includes(code)) return false;
  return SIGN_IN_AGAIN.test(`${code} ${message}`);
}

type CodeSignIn = {
  port: number;
  pathName: string;
  /** Tells the sign-ins of several providers apart. */
  mark: string;
  authorizeUrl: string;
  /** The parameters of the provider's page, in this order. The sign-in adds those that are different each time. */
  values: Record<string, string>;
  timeoutMs?: number;
  needed?: NeededScope;
  /**
   * Returns the error for a refusal. By default, the sign-in counts as cancelled, because most providers only refuse it
   * when the user has pressed "Cancel".
   */
  denied?: (reason: string) => UserError;
  noCode: string;
  mismatch: string;
  /** The provider may leave the state out. The return still has to come in our own tab. */
  stateOptional?: boolean;
};

/** Sends the user to the provider's page and comes back with the code for `askForTokens`. */
export async function signInForCode(signIn: CodeSignIn): Promise<{ code: string; verifier: string }> {
  const { mark, authorizeUrl, values, noCode, mismatch, stateOptional = false, ...listening } = signIn;
  const { verifier, challenge } = pkcePair();
  const state = base64Url(Buffer.from(`${mark}-${Date.now()}-${base64Url(randomBytes(16))}`));
  const pkce = { code_challenge: challenge, code_challenge_method: 'S256' };
  const returned = await listenForCode({
    denied: () => userError(...told.signInCancelled),
    ...listening,
    authorizeUrl: `${authorizeUrl}?${new URLSearchParams({ ...values, ...pkce, state })}`,
    state,
  });
  if (!returned.code) throw userError('SIGN_IN_FAILED', noCode);
  const isOurs = returned.state === state || (stateOptional && returned.state === null);
  if (!isOurs) throw userError('SIGN_IN_FAILED', mismatch);
  return { code: returned.code, verifier };
}
