import { createAuthPost, type Environment } from './account-service';
import { createAccountApi } from './api';
import { lookupEmailAvatar } from './email-avatar';
import { createSessionStore } from './session-store';
import { type AskUser, createSignIn, RETURN_PORT } from './sign-in';
import { createStatusReader, type NameFromUser } from './status-reader';
import { createTokenRefresh } from './token-refresh';

type Outside = {
  /** Passed in, because another folder decides how people are named. */
  nameFromUser: NameFromUser;
  resolveMemberDisplayName: (name: string, email: string) => string;
  /** Read at every use: files can fill variables while the program runs. */
  environment?: Environment;
  packaged?: boolean;
  askUser?: AskUser;
  /** Whether there is a secure place for the sign-in, but it is locked. */
  keyringIsLocked?: () => boolean;
  returnPort?: number;
  now?: () => number;
  log?: (what: string, error: unknown) => void;
  refreshWaitMs?: number;
};

/**
 * Everything the program does with the user's account: who is signed in, the tokens for requests in their name, and
 * the account service's routes. `configure` comes first; the settings store calls it at every load.
 */
export function createAccount({
  nameFromUser,
  resolveMemberDisplayName,
  environment = process.env,
  packaged = false,
  askUser = async () => false,
  keyringIsLocked = () => false,
  // A program under test can use another port, and leaves the usual one to others.
  returnPort = Number(environment.TAVLO_RETURN_PORT) || RETURN_PORT,
  now = Date.now,
  log = console.error,
  ...waits
}: Outside) {
  const authPost = createAuthPost(environment);
  const store = createSessionStore({ environment, now });
  const tokens = createTokenRefresh({ store, authPost, now, log, ...waits });
  const api = createAccountApi({ store, tokens, environment, resolveMemberDisplayName, now });
  const readProfile = () => api.adminFetch('/me');
  const reader = createStatusReader({ store, tokens, readProfile, nameFromUser, keyringIsLocked });
  const signIn = createSignIn({
    store,
    reader,
    authPost,
    askUser,
    returnPort,
    lookupAvatar: (email) => lookupEmailAvatar(email, environment.TAVLO_AVATAR_URL),
    environment,
    packaged,
    now,
  });
  const { status, statusWithoutWaiting, listAccounts, recheckAccount, startRecheck, stopRecheck } = reader;
  return {
    configure: store.configure,
    signedInUserId: store.signedInUserId,
    hasCachedSession: store.hasCachedSession,
    keyringOpened: store.catchUp,
    ...tokens,
    status,
    statusWithoutWaiting,
    listAccounts,
    recheckAccount,
    startRecheck,
    stopRecheck,
    ...signIn,
    ...api,
    authPost,
  };
}

export type Account = ReturnType<typeof createAccount>;
