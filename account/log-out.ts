import type { Account } from './account';
import type { AccountChanges } from './account-changes';
import type { AccountView } from './account-status';
import type { Binding } from './binding';
import type { WorkspaceDirectory } from './directory-cache';
import { asSignedOut, type Unlock } from './unlock';

type Outside = {
  account: Pick<Account, 'signOut' | 'signedInUserId'>;
  binding: Pick<Binding, 'bindAccount' | 'clearLibraryMismatch'>;
  unlock: Unlock;
  changes: Pick<AccountChanges, 'finishAccountSignIn' | 'isHeldUp'>;
  directory: Pick<WorkspaceDirectory, 'clearDirectoryCache'>;
  log?: (text: string, error: unknown) => void;
};

export type LogOut = ReturnType<typeof createLogOut>;

/**
 * Logs out: this computer forgets the account and closes its files. Another remembered account takes its place; if
 * there is none, the program is locked. A running capture is still stored for its own account before the files change,
 * but logging out doesn't wait for that.
 */
export function createLogOut({ account, binding, unlock, changes, directory, log = console.error }: Outside) {
  return async function logOut(): Promise<AccountView> {
    directory.clearDirectoryCache();
    const status = await account.signOut();
    binding.clearLibraryMismatch();
    unlock.lock();
    const signedOut = await unlock.applyStatus(asSignedOut(status));

    if (status.signedIn || account.signedInUserId()) {
      const next = changes.finishAccountSignIn(status);
      if (!(await changes.isHeldUp(next))) return next;
      next.catch((error) => log('bind account', error));
      unlock.tellMainWindow(signedOut);
      return signedOut;
    }
    unlock.tellMainWindow(signedOut);
    const unbound = binding.bindAccount('').catch((error) => log('bind account', error));
    if (!(await changes.isHeldUp(unbound))) await unbound;
    return signedOut;
  };
}
