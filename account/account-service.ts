import { isPackaged } from '../core/folders';
import { withTimeout } from '../core/time-limit';
import { type UserError, userError } from '../core/user-error';

export type Environment = Record<string, string | undefined>;

/**
 * Only a checkout has the services on this computer. Whoever else listens there must not get what is meant for them:
 * without an address, an installed program reaches nobody.
 */
const hostedAt = (address: string | undefined, port: number) =>
  (address || (isPackaged ? '' : `http://127.0.0.1:${port}`)).replace(/\/$/, '');

/** The address of the account service's API. */
export const adminApiBase = (environment: Environment = process.env) => hostedAt(environment.ADMIN_API_URL, 8787);

/** The address of the web console, where people sign up, sign in and manage their account. */
export const adminWebUrl = (environment: Environment = process.env) => hostedAt(environment.ADMIN_URL, 5174);

/** The address of the hosted AI service. */
export const tavloAiBase = (environment: Environment = process.env) => hostedAt(environment.TAVLO_AI_URL, 8790);

/** How long a user may wait because the account service takes its time. */
const SOON_MS = 1_000;

/** For what a click can do without. Nothing when the service takes its time; the request itself goes on. */
export const ifSoon = <Value>(request: Promise<Value>): Promise<Value | undefined> => withTimeout(request, SOON_MS);

/** An answer outside 200 to 299, in the service's own words where it has some. */
export function refusal(status: number, sentence: string): UserError {
  return Object.assign(userError('ACCOUNT_SERVICE_REFUSED', sentence), { status });
}

type SentRequest = {
  method?: string;
  headers?: Record<string, string>;
  body?: unknown;
  /** Without a limit the request ends when the service does. */
  timeoutMs?: number;
  /** For whoever ends it by other rules. */
  signal?: AbortSignal;
};

/**
 * Sends JSON and reads JSON. The page of a proxy, a filter or a gateway is no answer of the service, whatever its status:
 * the service was not reached then. Only a success needs no words.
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

/** The first of the given fields of an answer that holds words. */
export function words(answer: Record<string, unknown>, ...fields: string[]): string {
  for (const field of fields) {
    const value = answer[field];
    if (typeof value === 'string' && value.trim()) return value;
  }
  return '';
}

/** A request of the sign-in routes, which need no token. People may take their time there, so there is no limit. */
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
