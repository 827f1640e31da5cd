import type { SettingsStore } from '../core/settings-values';
import type { Account } from './account';
import { resultIfFast } from './account-service';
import type { AccountStatus, AccountView } from './account-status';
import type { Binding } from './binding';
import type { Unlock } from './unlock';
import type { WorkspaceConnections } from './workspace-connections';

type Outside = {
  account: Pick<Account, 'statusWithoutWaiting' | 'signedInUserId' | 'keyringOpened'>;
  binding: Binding;
  unlock: Unlock;
  settings: Pick<SettingsStore, 'loadSettings'>;
  connections: Pick<WorkspaceConnections, 'applyWorkspaceConnectionsQuiet' | 'publishAppConnections'>;
  syncTavloAiFromServer: () => Promise<void>;
  /** Asks the user to open a locked keyring. Returns whether they have just done so. */
  askToOpenKeyring: () => Promise<boolean>;
  /** Makes sure that the master key can be recovered. */
  ensureEncryptionRecovery: () => Promise<unknown>;
  log?: (text: string, error: unknown) => void;
};

export type AccountChanges = ReturnType<typeof createAccountChanges>;

const NOT_BOUND = "Tavlo could not open this account's files. Check that your disk has space, then sign in again.";

/** Puts a change of the account into effect, whether the user has made it here or the service reports it. */
export function createAccountChanges(outside: Outside) {
  const { account, binding, unlock, connections, log = console.error } = outside;

  /** The status of an offline account names no user, but the session in memory does. */
  const userOf = (status: AccountStatus) => (status.signedIn ? status.userId : account.signedInUserId());

  /**
   * Opens the files of the user in the status. Without a user it changes nothing. A lost session doesn't close any
   * files, and binding the current account again would undo a sign-out that still waits for a recording.
   */
  async function follow(status: AccountStatus): Promise<void> {
    const userId = userOf(status);
    if (!userId) return;
    if (!binding.isBound(userId)) unlock.lock();
    await binding.bindAccount(userId);
  }

  /** Whether a capture delays the work. The work then continues by itself, and the caller must not wait for it. */
  function isHeldUp(work: Promise<unknown>): Promise<boolean> {
    work.catch(() => {}); // it may fail before anything waits for it
    return binding.isHeldUp();
  }

  /** Returns the given status, or a new one if the account has changed in the meantime. */
  const upToDate = async (status: AccountStatus) =>
    binding.isBound(userOf(status)) ? status : await account.statusWithoutWaiting();

  async function finishAccountSignIn(given: AccountStatus): Promise<AccountView> {
    // The new user isn't signed in yet, and the former one still is.
    if (given.needsEmailConfirm) return { ...(await unlock.refreshUnlock()), ...given };
    let failed = false;
    await follow(given).catch((error) => {
      failed = true;
      log('bind account', error);
    });
    const status = await upToDate(given);
    if (status.signedIn && binding.isBound(status.userId)) {
      // The window should open with these connections in place, unless the service is slow.
      await resultIfFast(connections.applyWorkspaceConnectionsQuiet());
      void outside.syncTavloAiFromServer();
      void outside.ensureEncryptionRecovery();
    }
    const found = await unlock.applyStatus(status);
    const view = failed && !found.unlocked ? { ...found, error: NOT_BOUND } : found;
    unlock.tellMainWindow(view);
    return view;
  }

  async function announce(given: AccountStatus) {
    const status = await upToDate(given);
    await unlock.broadcastAccountStatus(status);
    if (!status.signedIn || !binding.isBound(status.userId)) return;
    connections.publishAppConnections();
    void outside.ensureEncryptionRecovery();
  }

  const viewWithoutWaiting = async () => unlock.applyStatus(await account.statusWithoutWaiting());

  const changes = {
    finishAccountSignIn,
    isHeldUp,
    viewWithoutWaiting,

    /** Shows the address of a sign-in for which no browser could be opened, so that the user can copy it. */
    async showSignInAddress(signInAddress: string): Promise<void> {
      unlock.tellMainWindow({ ...(await viewWithoutWaiting()), signInAddress });
    },

    /** Called when a recheck has found a change. */
    async onAccountStatus(status: AccountStatus): Promise<void> {
      const followed = follow(status);
      if (await isHeldUp(followed)) {
        followed.then(() => announce(status)).catch((error) => log('bind account', error));
        await unlock.broadcastAccountStatus(status);
        return;
      }
      await followed;
      await announce(status);
    },

    /** Reads the connections' secrets and the saved sign-in, which a locked keyring has hidden until now. */
    async onKeyringOpened(): Promise<void> {
      outside.settings.loadSettings();
      await account.keyringOpened();
      await changes.onAccountStatus(await account.statusWithoutWaiting());
    },

    /**
     * Asks for a locked keyring to be opened before the user signs in or up. It may contain the sign-in that they would
     * repeat, and it can only store a new one once it is open. Returns null if it contains none.
     */
    async signInFromKeyring(): Promise<AccountView | null> {
      if (account.signedInUserId() || !(await outside.askToOpenKeyring())) return null;
      await changes.onKeyringOpened();
      return account.signedInUserId() ? viewWithoutWaiting() : null;
    },

    /** Sorts the library if this was put off, because its many new entries would have delayed the window. */
    async sortLibrary(): Promise<void> {
      if (await binding.sortOwed()) await changes.recoverOwnLibrary();
    },

    /** Moves files that were encrypted for other accounts to their own libraries, and reopens the catalogue. */
    async recoverOwnLibrary(): Promise<AccountView> {
      const recovered = await binding.recoverLibrary().catch((error) => log('use own library', error));
      const view = await viewWithoutWaiting();
      if (recovered !== false) unlock.tellMainWindow(view);
      return view;
    },
  };
  return changes;
}
