import { digest, makeJwt, randomToken, readJwt } from './credentials';
import { type Call, Refusal } from './http';
import type { Person, Records } from './records';

/** The answer to a sign-in, in the form of the hosted service. Our own sign-in routes use it too. */
type SessionAnswer = {
  access_token: string;
  refresh_token: string;
  token_type: 'bearer';
  expires_in: number;
  expires_at: number;
  user: Record<string, unknown>;
};

const SPENT_TOKENS_KEPT = 50;

type Outside = { records: Records; accessTokenSeconds: number; hostedIssuer: () => string };

/** Starts, renews and checks sign-ins: our own, and those of the hosted authentication service. */
export function createSessions({ records, accessTokenSeconds, hostedIssuer }: Outside) {
  function describeUser(person: Person) {
    const factor = person.secondFactor;
    return {
      id: person.id,
      aud: 'authenticated',
      role: 'authenticated',
      email: person.email,
      created_at: person.createdAt,
      user_metadata: { full_name: person.fullName, ...(person.avatar ? { avatar_url: person.avatar } : {}) },
      factors: factor?.confirmed ? [{ id: factor.id, factor_type: 'totp', status: 'verified' }] : [],
    };
  }

  function answerFor(person: Person, kind: 'own' | 'hosted', loginId: string, refreshToken: string): SessionAnswer {
    const issuedAt = Math.floor(Date.now() / 1000);
    const expiresAt = issuedAt + accessTokenSeconds;
    const ofKind =
      kind === 'own'
        ? { iss: 'tavlo' }
        : {
            iss: hostedIssuer(),
            aud: 'authenticated',
            role: 'authenticated',
            aal: 'aal1',
            amr: [{ method: 'password', timestamp: issuedAt }],
          };
    const about = { sub: person.id, email: person.email, session_id: loginId, iat: issuedAt, exp: expiresAt };
    return {
      access_token: makeJwt({ ...ofKind, ...about, jti: randomToken(8) }, records.secret),
      refresh_token: refreshToken,
      token_type: 'bearer',
      expires_in: accessTokenSeconds,
      expires_at: expiresAt,
      user: describeUser(person),
    };
  }

  return {
    describeUser,

    start(person: Person, kind: 'own' | 'hosted'): SessionAnswer {
      const { login, token } = records.startLogin(person, kind);
      return answerFor(person, kind, login.id, token);
    },

    /**
     * Renews a sign-in. Returns null if the token is unknown, and `reused` if it was used before, which also ends the
     * sign-in. Supabase still accepts the last used token. This service doesn't, so that programs which use a token
     * twice are noticed.
     */
    renew(refreshToken: string, kind: 'own' | 'hosted'): SessionAnswer | 'reused' | null {
      const given = digest(refreshToken);
      const login = records.logins.find(
        (one) => one.kind === kind && (one.token === given || one.spent.includes(given)),
      );
      const person = login && records.personById(login.personId);
      if (!login || !person) return null;
      if (login.token !== given) {
        records.endLogin(login.id);
        return 'reused';
      }
      const next = (kind === 'own' ? 'tvr_' : '') + randomToken();
      login.spent = [...login.spent, given].slice(-SPENT_TOKENS_KEPT);
      login.token = digest(next);
      login.usedAt = Date.now();
      records.save();
      return answerFor(person, kind, login.id, next);
    },

    /** Returns who has sent the request, according to its bearer token. */
    bearer(call: Call): { person: Person; loginId: string } {
      const token = call.header('authorization').replace(/^Bearer /, '');
      const claims = token ? readJwt(token, records.secret) : null;
      const login = records.logins.find(({ id }) => id === claims?.session_id);
      const person = login && records.personById(login.personId);
      if (!login || !person) throw new Refusal(401, 'Your sign-in is no longer valid. Sign in again.');
      return { person, loginId: login.id };
    },
  };
}

export type Sessions = ReturnType<typeof createSessions>;
