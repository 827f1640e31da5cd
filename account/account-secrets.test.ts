import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { standInStorage } from '../tests/secure-storage';
import { createAccountSecrets } from './account-secrets';
import type { AccountTokens } from './account-state';
import { createSecretFiles } from './secret-file';

test('once the keyring opens, stores connections that were made while it was locked', () => {
  const userData = mkdtempSync(join(tmpdir(), 'tavlo-secrets-'));
  let isOpen = false;
  const storage = { ...standInStorage('of Ann'), available: () => isOpen };
  const secrets = createSecretFiles({ storage, userData, accountHome: () => userData });
  const none = { slackRenewal: null, googleTokens: null, outlookTokens: null, teamsTokens: null };
  const nothing = { slackToken: '', slackUserToken: '', ...none };
  const start = (tokens: AccountTokens) => createAccountSecrets({ tokens, secrets, boundAccountId: () => 'ann' });

  const tokens: AccountTokens = { ...nothing };
  const reload = start(tokens);
  reload();
  const teamsTokens = { accessToken: 'a', refreshToken: 'r', expiresAt: 1, email: '' };
  Object.assign(tokens, { slackUserToken: 'xoxp-new', teamsTokens });
  reload();
  isOpen = true;
  reload();
  expect(tokens).toEqual({ ...nothing, slackUserToken: 'xoxp-new', teamsTokens });

  const afterRestart: AccountTokens = { ...nothing };
  start(afterRestart)();
  expect(afterRestart).toEqual(tokens);

  // With another keyring, as on a new computer, a calendar that was connected doesn't count as never connected.
  secrets.writeJsonSecret('google-calendar.bin', teamsTokens);
  const onOther = createSecretFiles({ storage: standInStorage('of Bo'), userData, accountHome: () => userData });
  createAccountSecrets({ tokens, secrets: onOther, boundAccountId: () => 'ann' })();
  expect(tokens).toMatchObject({ googleTokens: { refreshToken: '' }, outlookTokens: null, teamsTokens: null });
  rmSync(userData, { recursive: true, force: true });
});
