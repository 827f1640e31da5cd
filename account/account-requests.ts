import type { RequestHandlers } from '../core/operation';
import type { Account } from './account';
import type { AccountStatus, AccountView } from './account-status';
import type { accountOperations } from './operations';

/** What follows a change of the account: its files are bound and the program is locked or unlocked. */
type AccountBinding = {
  signInFromKeyring: () => Promise<AccountView | null>;
  finishAccountSignIn: (status: AccountStatus) => Promise<AccountView>;
  onAccountStatus: (status: AccountStatus) => unknown;
  withUnlock: (status: AccountStatus) => Promise<AccountView>;
  clearLibraryMismatch: () => void;
};

type Outside = {
  account: Account;
  binding: AccountBinding;
  openInBrowser: (address: string) => unknown;
};

/** The windows' requests around signing in, the account service and the web console. */
export function accountRequests({ account, binding, openInBrowser }: Outside) {
  const { signInFromKeyring, finishAccountSignIn, onAccountStatus, withUnlock, clearLibraryMismatch } = binding;
  return {
    accountSignIn: async (email, password) => finishAccountSignIn(await account.signInWithPassword(email, password)),
    accountSignUp: async (email, password, details) =>
      finishAccountSignIn(await account.signUpWithPassword(email, password, details)),
    accountSignInGoogle: async () => finishAccountSignIn(await account.signInWithGoogle()),
    accountSignInBrowser: async () =>
      (await signInFromKeyring()) ?? finishAccountSignIn(await account.signInWithBrowser()),
    accountSignUpBrowser: async () => finishAccountSignIn(await account.signUpWithBrowser()),
    accountCancelBrowserAuth: account.cancelBrowserAuth,

    accountSwitch: async (userId) => {
      const status = await account.switchAccount(userId).catch(async (error) => {
        // The accounts to choose from may have become fewer.
        await onAccountStatus(await account.status());
        throw error;
      });
      clearLibraryMismatch();
      return finishAccountSignIn(status);
    },

    accountStatusRefresh: async () => {
      const recheck = await account.recheckAccount({ onStatus: onAccountStatus });
      return withUnlock(recheck.skipped ? await account.status() : recheck.status);
    },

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
