import { existsSync } from 'node:fs';
import { TOKEN_FILES } from './account-home';
import type { AccountTokens, OAuthTokens } from './account-state';
import type { SecretFiles } from './secret-file';

type Outside = {
  tokens: AccountTokens;
  secrets: Pick<
    SecretFiles,
    'readSecret' | 'readJsonSecret' | 'secretPath' | 'secretStorageReady' | 'writeSecret' | 'writeJsonSecret'
  >;
  boundAccountId: () => string;
};

/**
 * Stands for a connection that only the keyring of another computer can open, or a former one of this computer. The
 * user is told to sign in again.
 */
const LOCKED: OAuthTokens = { accessToken: '', refreshToken: '', expiresAt: 0, email: '' };

/** Reads the connections of the bound account from its home. */
export function createAccountSecrets({ tokens, secrets, boundAccountId }: Outside) {
  let loaded: { accountId: string; withKeyring: boolean } | null = null;

  /** Without a keyring, connections are only kept in memory. They are stored as soon as it opens. */
  function keepWhatIsInMemory(found: AccountTokens, withKeyring: boolean) {
    for (const name of Object.keys(TOKEN_FILES) as (keyof AccountTokens)[]) {
      const held = tokens[name];
      if (!held) continue;
      Object.assign(found, { [name]: held });
      if (!withKeyring) continue;
      try {
        if (typeof held === 'string') secrets.writeSecret(TOKEN_FILES[name], held);
        else secrets.writeJsonSecret(TOKEN_FILES[name], held);
      } catch (error) {
        console.error('tavlo: storing a connection', error);
      }
    }
  }

  return function reloadAccountSecrets() {
    const record = (name: string) => (secrets.readJsonSecret(name) as OAuthTokens | null | undefined) || null;
    const calendar = (name: string) =>
      record(name) ?? (secrets.secretStorageReady() && existsSync(secrets.secretPath(name)) ? LOCKED : null);
    const found: AccountTokens = {
      slackToken: secrets.readSecret(TOKEN_FILES.slackToken),
      slackUserToken: secrets.readSecret(TOKEN_FILES.slackUserToken),
      slackRenewal: record(TOKEN_FILES.slackRenewal),
      googleTokens: calendar(TOKEN_FILES.googleTokens),
      outlookTokens: calendar(TOKEN_FILES.outlookTokens),
      teamsTokens: record(TOKEN_FILES.teamsTokens),
    };
    const accountId = boundAccountId();
    const withKeyring = secrets.secretStorageReady();
    if (loaded?.accountId === accountId && !loaded.withKeyring) keepWhatIsInMemory(found, withKeyring);
    loaded = { accountId, withKeyring };
    Object.assign(tokens, found);
  };
}
