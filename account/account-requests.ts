import type { RequestHandlers } from '../core/operation';
import { told } from '../core/told-failures';
import { userError } from '../core/user-error';
import type { Account } from './account';
import type { AccountChanges } from './account-changes';
import type { AccountStatus } from './account-status';
import type { Binding } from './binding';
import type { LogOut } from './log-out';
import type { accountOperations } from './operations';
import type { Unlock } from './unlock';

type SignInParts = {
  account: Account;
  changes: AccountChanges;
  logOut: LogOut;
  unlock: Pick<Unlock, 'applyStatus'>;
  binding: Pick<Binding, 'clearLibraryMismatch' | 'hasOthersRecordings'>;
  /** Saves what is being typed. */
  finishTyping: () => Promise<unknown>;
};

/** Handles the windows' requests for signing in. The answers say who is signed in. */
export function signInRequests({ account, changes, logOut, unlock, binding, finishTyping }: SignInParts) {
  const { signInFromKeyring, finishAccountSignIn, onAccountStatus } = changes;
  /** Saves what the former user is typing first: once another user is signed in, it can't be saved any more. */
  const letIn = async (status: AccountStatus) => {
    await finishTyping();
    return finishAccountSignIn(status);
  };
  /** Cancels a sign-in that still waits for the keyring's password, so that no browser page opens after that. */
  let giveUp = () => {};
  async function throughBrowser(signIn: () => Promise<AccountStatus>) {
    const givenUp = new Promise<never>((_, reject) => {
      giveUp = () => reject(userError(...told.signInCancelled));
    });
    givenUp.catch(() => {}); // it may reject when nothing waits any more
    return (await Promise.race([signInFromKeyring(), givenUp])) ?? letIn(await signIn());
  }
  return {
    accountSignIn: async (email, password) => letIn(await account.signInWithPassword(email, password)),
    accountSignUp: async (email, password, details) =>
      letIn(await account.signUpWithPassword(email, password, details)),
    accountSignInGoogle: async () => letIn(await account.signInWithGoogle()),
    accountSignInBrowser: () => throughBrowser(account.signInWithBrowser),
    accountSignUpBrowser: () => throughBrowser(account.signUpWithBrowser),
    accountCancelBrowserAuth() {
      giveUp();
      return account.cancelBrowserAuth();
    },
    accountSignOut: async () => {
      await finishTyping();
      return logOut();
    },

    accountSwitch: async (userId) => {
      const status = await account.switchAccount(userId).catch(async (error) => {
        // The list of remembered accounts may have become shorter.
        await onAccountStatus(await account.statusWithoutWaiting());
        throw error;
      });
      binding.clearLibraryMismatch();
      return letIn(status);
    },

    accountStatus: changes.viewWithoutWaiting,
    accountStatusRefresh: async () => {
      const recheck = await account.recheckAccount({ onStatus: onAccountStatus });
      return unlock.applyStatus(recheck.skipped ? await account.status() : recheck.status);
    },

    accountUseOwnLibrary: changes.recoverOwnLibrary,
    hasOthersRecordings: async () =>
      binding.hasOthersRecordings((await account.listAccounts()).map(({ userId }) => userId)),
  } satisfies RequestHandlers<typeof accountOperations>;
}

type Parts = { account: Account; openInBrowser: (address: string) => unknown };

/** Handles the windows' requests to the account service, and opens the web console. */
export function accountRequests({ account, openInBrowser }: Parts) {
  return {
    growthReferral: account.getReferral,
    growthFlags: account.getGrowthFlags,
    growthEvent: (event) => account.reportGrowthEvent(event?.type ?? ''),

    mcpCloudStatus: account.mcpCloudStatus,
    mcpCloudPatch: account.mcpCloudPatch,
    mcpCloudIssueToken: account.mcpCloudIssueToken,
    mcpCloudRevoke: account.mcpCloudRevoke,

    workspaceInvite: account.inviteWorkspaceMember,
    workspaceAdminUrl: account.adminWebUrl,
    openAccountConsole: async () => {
      await openInBrowser(await account.consoleUrl());
      return true;
    },
  } satisfies RequestHandlers<typeof accountOperations>;
}
