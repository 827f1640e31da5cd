import { requestWithRetry } from '../../core/request-with-retry';
import { type UserError, userError } from '../../core/user-error';

type Environment = Record<string, string | undefined>;

const REQUEST_LIMIT_MS = 15_000;

/** The errors with which Slack refuses the token itself, and not only the request. */
const REJECTED_TOKEN = ['invalid_auth', 'token_revoked', 'account_inactive', 'not_authed', 'token_expired'];

type Refusal = { ok?: boolean; error?: string; needed?: string; response_metadata?: { messages?: unknown } };

type SlackRequest = {
  token?: string;
  /** Values that are null or empty are left out. */
  values?: Record<string, unknown>;
  /** Sends the values in the address, and not as a form. */
  get?: boolean;
  signal?: AbortSignal;
  limitMs?: number;
};

export type SlackApi = ReturnType<typeof createSlackApi>;

export const slackHost = (environment: Environment) => environment.TAVLO_SLACK_URL || 'https://slack.com';

/**
 * Calls Slack's Web API. If Slack refuses, the error has Slack's own word as its code, and its message begins with it.
 */
export function createSlackApi({ environment }: { environment: Environment }) {
  return async function slackApi<Answer>(method: string, request: SlackRequest = {}): Promise<Answer> {
    const { token, values = {}, get = false, signal, limitMs = REQUEST_LIMIT_MS } = request;
    const given = Object.entries(values).filter(([, value]) => value !== null && value !== undefined && value !== '');
    const form = new URLSearchParams(
      given.map(([name, value]) => [name, typeof value === 'object' ? JSON.stringify(value) : String(value)]),
    );
    const address = `${slackHost(environment)}/api/${method}${get ? `?${form}` : ''}`;

    const ask = (limited: AbortSignal) =>
      fetch(address, {
        method: get ? 'GET' : 'POST',
        headers: token ? { Authorization: `Bearer ${token}` } : {},
        ...(get ? {} : { body: form }),
        signal: limited,
      });
    const answer = await readAnswer(requestWithRetry(ask, { signal, limitMs })).catch((cause) => {
      signal?.throwIfAborted();
      throw userError('SLACK_UNREACHABLE', 'Slack did not answer. Check your connection and try again.', cause);
    });
    if (answer.ok !== true) throw refusedBySlack(answer);
    return answer as Answer;
  };
}

const readAnswer = async (response: Promise<Response>) => ((await (await response).json()) ?? {}) as Refusal;

function refusedBySlack({ error, needed, response_metadata }: Refusal): UserError {
  // Without a word from Slack, Slack itself has a problem.
  if (!error) return userError('slack_error', 'Slack could not do that. Try again in a moment.');
  const { messages } = response_metadata ?? {};
  const reasons = Array.isArray(messages) ? messages.filter((message) => typeof message === 'string') : [];
  return userError(error, [error, ...(needed ? [`needed ${needed}`] : []), ...reasons].join(': '));
}

export function isRejectedAuthError(error: unknown): boolean {
  const { code, message } = (error ?? {}) as Partial<UserError>;
  const word = String(code ?? '').trim() || (/^[^:\s]*/.exec(String(message ?? ''))?.[0] ?? '');
  return REJECTED_TOKEN.includes(word);
}
