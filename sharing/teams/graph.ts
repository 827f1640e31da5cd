import { graphHost } from '../../account/microsoft-tenant';
import { requestWithRetry } from '../../core/request-with-retry';
import { type UserError, userError } from '../../core/user-error';

const REQUEST_LIMIT_MS = 15_000;

type GraphRequest = {
  token: string;
  method?: 'GET' | 'POST' | 'DELETE';
  /** Values that are null or empty are left out. */
  query?: Record<string, string | number | null>;
  headers?: Record<string, string>;
  json?: object;
  signal?: AbortSignal;
};

export type Graph = ReturnType<typeof createGraph>;

/** Calls Microsoft Graph. If Microsoft refuses, the error has its own code and message. */
export function createGraph(environment: Record<string, string | undefined>) {
  const base = `${graphHost(environment)}/v1.0`;

  async function graph<Answer>(path: string, request: GraphRequest): Promise<Partial<Answer>> {
    const { token, method = 'GET', query = {}, headers = {}, json, signal } = request;
    const address = addressOf(path);
    for (const [name, value] of Object.entries(query)) {
      if (value !== null && value !== '') address.searchParams.set(name, String(value));
    }
    const ask = (limited: AbortSignal) =>
      fetch(address, {
        method,
        headers: {
          Authorization: `Bearer ${token}`,
          ...(json && { 'Content-Type': 'application/json' }),
          ...headers,
        },
        ...(json && { body: JSON.stringify(json) }),
        signal: limited,
      });
    const { status, text } = await readAnswer(
      requestWithRetry(ask, { signal, limitMs: REQUEST_LIMIT_MS, withFile: method === 'POST' }),
    ).catch((cause) => {
      signal?.throwIfAborted();
      throw userError('TEAMS_UNREACHABLE', 'Microsoft did not answer. Check your connection and try again.', cause);
    });
    return readGraphAnswer<Answer>(status, text, 'Teams request failed.');
  }

  const addressOf = (path: string) => new URL(path.includes('://') ? path : `${base}${path}`);
  return { graph, addressOf };
}

async function readAnswer(response: Promise<Response>) {
  const { status } = await response;
  return { status, text: await (await response).text() };
}

type Refusal = { error?: string | { code?: string; message?: string }; error_description?: string };

/** Returns the content of an answer, or throws its refusal. If it can't be parsed, it counts as empty. */
export function readGraphAnswer<Answer>(status: number, text: string, otherwise: string): Partial<Answer> {
  let answer: (Partial<Answer> & Refusal) | null = null;
  try {
    answer = JSON.parse(text);
  } catch {
    // Many answers have no content.
  }
  if (status >= 200 && status <= 299) return answer ?? {};
  throw Object.assign(refusedByGraph(answer ?? {}, otherwise), { status });
}

function refusedByGraph({ error, error_description }: Refusal, otherwise: string): UserError {
  const word = typeof error === 'string' ? error : '';
  const { code = '', message = '' } = typeof error === 'object' && error ? error : {};
  return userError(code || word, message || error_description || code || word || otherwise);
}
