/**
 * Supabase Auth, as described in "GoTrue REST API (Supabase Auth)", "API keys" and "Error codes" of its documentation.
 */

import { passwordMatches, readJwt } from './credentials';
import { type Answer, type Call, Refusal, type Route } from './http';
import type { Records } from './records';
import type { Sessions } from './sessions';

/** The public key with which programs call the hosted authentication service. It protects nothing. */
export const LOCAL_PUBLIC_KEY = 'sb_publishable_local_tavlo_services_0123456789';

/**
 * The return type `never` lets TypeScript treat the code after a call as unreachable, which
 * narrows types in the callers. The fields have the form for requests that name no version;
 * `checked` rewrites them for the others.
 */
function refuse(status: number, error_code: string, msg: string): never {
  throw new Refusal(status, msg, { code: status, error_code, msg });
}

const VERSION_HEADER = 'X-Supabase-Api-Version';

/** The part of Supabase's authentication protocol that the program uses. */
export function hostedAuthRoutes({ records, sessions }: { records: Records; sessions: Sessions }): Route[] {
  const checked =
    (answer: (call: Call) => Answer | Promise<Answer>) =>
    async (call: Call): Promise<Answer> => {
      // The gateway in front of the service reports errors in its own form.
      const key = call.header('apikey');
      // Both key checks stay outside the `try`, so their bodies keep the gateway's form even if
      // the request names a version.
      if (!key) throw new Refusal(401, '', { message: 'No API key found in request' });
      if (key !== LOCAL_PUBLIC_KEY) throw new Refusal(401, '', { message: 'Invalid API key' });
      try {
        // The `await` matters: without it, a rejected promise would leave this function without
        // passing through the `catch`.
        return await answer(call);
      } catch (error) {
        // If the request names a version, errors are reported in the form of that version.
        const version = call.header(VERSION_HEADER.toLowerCase());
        if (!(error instanceof Refusal) || !version) throw error;
        // The text code takes the place of the number. A wrong password gives `code` 400 and
        // `error_code` "invalid_credentials" without a version, but `code` "invalid_credentials"
        // with one.
        const { error_code: code, msg: message } = error.fields;
        return { status: error.status, headers: { [VERSION_HEADER]: version }, json: { code, message } };
      }
    };

  function bearer(call: Call) {
    // The token itself is checked before its session, so that callers can tell a bad or expired
    // token from a login that no longer exists. `readJwt` returns null for the former, which also
    // fails the comparison of `aud`.
    const claims = readJwt(call.header('authorization').replace(/^Bearer /, ''), records.secret);
    if (claims?.aud !== 'authenticated') refuse(403, 'bad_jwt', 'invalid JWT: unable to parse or verify signature');
    try {
      return sessions.bearer(call);
    } catch {
      // Replaces whatever the session lookup threw, so the caller gets this error in this
      // service's own form.
      return refuse(403, 'session_not_found', 'Session from session_id claim in JWT does not exist');
    }
  }

  async function byPassword(call: Call): Promise<Answer> {
    const { email, password } = await call.json();
    const person = records.personByEmail(String(email ?? ''));
    // The password is checked even if nobody has this address. `passwordMatches` then derives a
    // key all the same and returns false, so unknown addresses take the slow path too and get the
    // same error as wrong passwords.
    if (!(await passwordMatches(String(password ?? ''), person?.password ?? null)) || !person) {
      refuse(400, 'invalid_credentials', 'Invalid login credentials');
    }
    return { json: sessions.start(person, 'hosted') };
  }

  async function byRefreshToken(call: Call): Promise<Answer> {
    const { refresh_token } = await call.json();
    const renewed = sessions.renew(String(refresh_token ?? ''), 'hosted');
    // "reused" is a truthy string, so the check for a missing result below would let it through as
    // if it were a session.
    if (renewed === 'reused') refuse(400, 'refresh_token_already_used', 'Invalid Refresh Token: Already Used');
    if (!renewed) refuse(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found');
    return { json: renewed };
  }

  return [
    [
      'POST',
      '/auth/v1/token',
      checked((call) => {
        const grant = call.url.searchParams.get('grant_type');
        if (grant === 'password') return byPassword(call);
        if (grant === 'refresh_token') return byRefreshToken(call);
        return refuse(400, 'unsupported_grant_type', 'This grant type is not supported');
      }),
    ],
    ['GET', '/auth/v1/user', checked((call) => ({ json: sessions.describeUser(bearer(call).person) }))],
    [
      'POST',
      '/auth/v1/logout',
      checked((call) => {
        const { person, loginId } = bearer(call);
        const scope = call.url.searchParams.get('scope') ?? 'global';
        // Suppose a person has the hosted logins A, which makes this call, and B. The scope
        // "local" ends A, "others" ends B, and "global" or any other value ends both. Logins of
        // another kind remain.
        for (const { id, personId, kind } of records.logins) {
          if (personId !== person.id || kind !== 'hosted') continue;
          if (scope === 'local' && id !== loginId) continue;
          if (scope === 'others' && id === loginId) continue;
          records.endLogin(id);
        }
        return { status: 204 };
      }),
    ],
  ];
}
