import { isPackaged } from '../core/folders';
import { withTimeout } from '../core/time-limit';
import { type UserError, userError } from '../core/user-error';

export type Environment = Record<string, string | undefined>;

/**
 * Only a run from the checkout finds the services on this computer by default. In an installed program, another program
 * could listen at that port and get what is meant for the service, so there is no default address.
 */
const hostedAt = (address: string | undefined, port: number) =>
  (address || (isPackaged ? '' : `http://127.0.0.1:${port}`)).replace(/\/$/, '');

/** The address of the account service's API. */
export const adminApiBase = (environment: Environment = process.env) => hostedAt(environment.ADMIN_API_URL, 8787);

/** The address of the web console, where people sign up, sign in and manage their account. */
export const adminWebUrl = (environment: Environment = process.env) => hostedAt(environment.ADMIN_URL, 5174);

/** The address of the hosted AI service. */
export const tavloAiBase = (environment: Environment = process.env) => hostedAt(environment.TAVLO_AI_URL, 8790);

/** How long a user may have to wait for a slow account service. */
const SOON_MS = 1_000;

/** Returns an answer that a click can do without, or nothing if it takes long. The request itself continues. */
export const resultIfFast = <Value>(request: Promise<Value>): Promise<Value | undefined> =>
  withTimeout(request, SOON_MS);

/** Returns the error for an answer outside 200 to 299, with the service's own message if it has one. */
export function refusal(status: number, sentence: string): UserError {
  return Object.assign(userError('ACCOUNT_SERVICE_REFUSED', sentence), { status });
}

type SentRequest = {
  method?: string;
  headers?: Record<string, string>;
  body?: unknown;
  /** Without a limit, the request waits until the service ends it. */
  timeoutMs?: number;
  /** Lets the caller cancel the request. */
  signal?: AbortSignal;
};

/**
 * Sends JSON and reads JSON. Anything else comes from a proxy, a filter or a gateway, whatever its status, and means
 * that the service was not reached. Only a successful answer may be empty.
 */
export async function requestJson(
  address: string,
  { method = 'GET', headers = {}, body, timeoutMs, signal }: SentRequest = {},
): Promise<{ ok: boolean; status: number; answer: Record<string, unknown> }> {
  try {
    const response = await fetch(address, {
      method,
      headers: { 'Content-Type': 'application/json', ...headers },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
      signal: timeoutMs ? AbortSignal.timeout(timeoutMs) : signal,
    });
    const content = await response.text();
    const answer: unknown = content || !response.ok ? JSON.parse(content) : {};
    return { ok: response.ok, status: response.status, answer: isRecord(answer) ? answer : {} };
  } catch (cause) {
    throw userError(
      'ACCOUNT_SERVICE_UNREACHABLE',
      'The Tavlo account service could not be reached. Check your connection and try again.',
      cause,
    );
  }
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

/** Returns the first of the given fields that contains text. */
export function words(answer: Record<string, unknown>, ...fields: string[]): string {
  for (const field of fields) {
    const value = answer[field];
    if (typeof value === 'string' && value.trim()) return value;
  }
  return '';
}

/**
 * Sends a request to the sign-in routes, which need no token. By default there is no limit, because users may take
 * their time there.
 */
export type AuthPost = (
  path: string,
  body: unknown,
  options?: { timeoutMs?: number },
) => Promise<Record<string, unknown>>;

export function createAuthPost(environment: Environment): AuthPost {
  return async (path, body, { timeoutMs } = {}) => {
    const sent = { method: 'POST', body, ...(timeoutMs ? { timeoutMs } : {}) };
    const { ok, status, answer } = await requestJson(`${adminApiBase(environment)}${path}`, sent);
    if (!ok) throw refusal(status, words(answer, 'error') || 'Sign-in failed');
    return answer;
  };
}
