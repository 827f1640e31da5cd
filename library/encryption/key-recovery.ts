import { randomBytes } from 'node:crypto';
import type { Account } from '../../account/account';
import type { RecoveryNeed } from '../../account/account-status';
import { accountChanged } from '../../account/library-context';
import { oneAfterAnother } from '../../core/one-after-another';
import { withTimeout } from '../../core/time-limit';
import { userError } from '../../core/user-error';
import { KEY_SIZE } from './data-keys';
import type { EncryptedFiles } from './encrypted-files';
import * as recovery from './encrypted-recovery';
import { reasonOf } from './encryption-error';
import type { ClosedRecordings } from './key-ring';

type Outside = {
  storage: EncryptedFiles;
  account: Pick<Account, 'signedInUserId' | 'adminFetch'>;
  isEnabled: (accountId: string) => boolean;
  /** Wraps all keys of the account's library under its present master key. */
  relinkLibraryKeys: () => Promise<unknown>;
  /** A recovered key is in use. Answers what it doesn't open, as far as that can be told. */
  onRecovered: () => Promise<ClosedRecordings | null>;
};

/** `coversThisComputer`: what the service keeps opens the recordings that are made here. */
export type RecoveryState = recovery.RecoveryAvailability & { coversThisComputer: boolean };

/** `closed`: what still can't be opened; null when it takes longer to find that out. */
export type CompletedRecovery = { ok: true; closed: ClosedRecordings | null };

/** On a hard disk, looking through years of recordings takes longer than anybody waits. */
const COUNTING_LIMIT_MS = 30_000;

/** A program that runs for weeks asks again when the service was out of order at its start. */
const RETRY_AFTER_MS = 10 * 60_000;

/**
 * Gives the account's master key to the account service and gets it back.
 *
 * The service keeps one key for each account. It may be the last key to the recordings of another computer, or of this
 * one before it lost its own, so only who still has that key replaces it.
 */
export function createKeyRecovery({ storage, account, isEnabled, relinkLibraryKeys, onRecovered }: Outside) {
  const record = storage.recoveryRecord;
  const inTurn = oneAfterAnother();
  /** The account whose master key is with the account service, or on its way there. */
  let recoverySetupStarted = '';
  let retry: NodeJS.Timeout | undefined;
  /** The accounts for which the service was found to keep a key that is not on this computer. */
  const withOtherKey = new Set<string>();

  /** Requests for one account. Once another has signed in, nothing more is asked and no answer counts. */
  function requestsFor(accountId: string): recovery.AccountRequest {
    const sameAccount = () => {
      if (account.signedInUserId() === accountId) return;
      throw accountChanged();
    };
    return async (path, options) => {
      sameAccount();
      const answer = await account.adminFetch(path, options);
      sameAccount();
      return answer;
    };
  }

  async function giveKey(accountId: string): Promise<void> {
    if (record.isKnownToOthers(accountId, storage.masterKey(accountId))) {
      storage.adoptMasterKey(randomBytes(KEY_SIZE), accountId);
      await relinkLibraryKeys();
    }
    const masterKey = storage.masterKey(accountId);
    const request = requestsFor(accountId);
    const challengeSecret = randomBytes(32).toString('hex');
    const serverMaterial = await recovery.wrapMEKForRecovery(masterKey, accountId, challengeSecret);
    await recovery.setupRecovery(request, { ...serverMaterial, challengeSecret });
    // The time tells later whether another computer has replaced the key.
    const { createdAt } = await recovery.checkRecoveryAvailable(request).catch(() => serverMaterial);
    record.noteKept(accountId, masterKey, createdAt);
  }

  /** Sees to it that the service keeps the key that is in use here. False when it keeps one that is not here. */
  const keepWithService = (accountId: string): Promise<boolean> =>
    inTurn(async () => {
      const { available, createdAt } = await recovery.checkRecoveryAvailable(requestsFor(accountId));
      const inUse = storage.masterKey(accountId);
      const keysHere = [inUse, ...storage.formerMasterKeys(accountId)];
      const kept = available && keysHere.find((key) => record.isKept(accountId, createdAt, key));
      if (available && !kept) {
        withOtherKey.add(accountId);
        return false;
      }
      withOtherKey.delete(accountId);
      // Another time would tell the user's other computers that they have lost their key: it stays as it is.
      if (kept !== inUse || record.isKnownToOthers(accountId, inUse)) await giveKey(accountId);
      return true;
    });

  async function setupRecovery(accountId: string): Promise<{ ok: true }> {
    if (!isEnabled(accountId)) throw userError('ENCRYPTION_OFF', 'Encrypted storage not enabled');
    if (await keepWithService(accountId)) return { ok: true };
    throw userError(
      'RECOVERY_KEY_IN_USE',
      'Your account keeps a recovery key that may belong to another computer. Choose "Recover on this device" first, so that its recordings can still be opened.',
    );
  }

  /** Sees to it once per run and account that the account service holds the master key. Never fails. */
  async function ensureEncryptionRecovery(): Promise<void> {
    const accountId = account.signedInUserId();
    if (!accountId || !isEnabled(accountId) || recoverySetupStarted === accountId) return;
    recoverySetupStarted = accountId;
    try {
      await keepWithService(accountId);
    } catch (error) {
      if (recoverySetupStarted === accountId) recoverySetupStarted = '';
      clearTimeout(retry);
      retry = setTimeout(ensureEncryptionRecovery, RETRY_AFTER_MS).unref();
      console.warn('encryption recovery setup', reasonOf(error));
    }
  }

  return {
    setupRecovery,
    ensureEncryptionRecovery,

    async checkRecoveryAvailable(): Promise<RecoveryState> {
      const accountId = account.signedInUserId();
      const { available, createdAt } = await recovery.checkRecoveryAvailable(account.adminFetch);
      const coversThisComputer =
        available && isEnabled(accountId) && record.isKept(accountId, createdAt, storage.masterKey(accountId));
      return { available, createdAt, coversThisComputer };
    },

    needsRecovery(): RecoveryNeed | null {
      const accountId = account.signedInUserId();
      if (storage.keyringIsOpen() && !isEnabled(accountId)) return 'keyNotHere';
      return withOtherKey.has(accountId) ? 'keyOnlyHere' : null;
    },

    initiateRecovery: (accountId: string) => recovery.initiateRecovery(requestsFor(accountId), accountId),

    async completeRecovery(accountId: string, verificationId: string, code: string): Promise<CompletedRecovery> {
      storage.checkKeysCanBeKept();
      const request = requestsFor(accountId);
      // Asked first: when another computer replaces the key meanwhile, the time tells.
      const { createdAt } = await recovery.checkRecoveryAvailable(request);
      const key = await recovery.recoverMEKOnNewMachine(request, accountId, code, verificationId);
      storage.adoptMasterKey(key, accountId);
      record.noteKept(accountId, key, createdAt);
      withOtherKey.delete(accountId);
      const closed = withTimeout(onRecovered(), COUNTING_LIMIT_MS);
      recoverySetupStarted = '';
      await ensureEncryptionRecovery();
      return { ok: true, closed: (await closed) ?? null };
    },
  };
}
