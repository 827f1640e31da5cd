import type { AccountTokens, OAuthTokens } from './account-state';
import type { SecretFiles } from './secret-file';

type Outside = {
  tokens: AccountTokens;
  secrets: Pick<SecretFiles, 'readSecret' | 'readJsonSecret' | 'secretStorageReady'>;
  boundAccountId: () => string;
};

/** Reads the connections of the bound account from its home. */
export function createAccountSecrets({ tokens, secrets, boundAccountId }: Outside) {
  let loadedFor: string | null = null;

  return function reloadAccountSecrets() {
    const record = (name: string) => (secrets.readJsonSecret(name) as OAuthTokens | null | undefined) || null;
    const found: AccountTokens = {
      slackToken: secrets.readSecret('slack-token.bin'),
      slackUserToken: secrets.readSecret('slack-user-token.bin'),
      googleTokens: record('google-calendar.bin'),
      outlookTokens: record('outlook-calendar.bin'),
      teamsTokens: record('teams-share.bin'),
    };
    // Without a keyring, connections live in memory alone; the next change of any setting must not end them.
    const onlyInMemory = loadedFor === boundAccountId() && !secrets.secretStorageReady();
    for (const name of Object.keys(found) as (keyof AccountTokens)[]) {
      if (onlyInMemory && !found[name]) delete (found as Partial<AccountTokens>)[name];
    }
    loadedFor = boundAccountId();
    Object.assign(tokens, found);
  };
}
