import { randomBytes } from 'node:crypto';
import type { Account } from '../../account/account';
import { accountChanged } from '../../account/library-context';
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

/**
 * Gives the account's master key to the account service and gets it back.
 *
 * The service keeps one key for each account. One that was not given from here may be the last key to the recordings
 * of another computer, so only a recovery, which brings it here, takes it from there.
 */
export function createKeyRecovery({ storage, account, isEnabled, relinkLibraryKeys, onRecovered }: Outside) {
  const record = storage.recoveryRecord;
  /** The account whose master key is with the account service, or on its way there. */
  let recoverySetupStarted = '';
  /** The account for which the service was found to keep the key of another computer. */
  let withOtherKey = '';

  /** Whether the key that the service keeps opens what is recorded here, whichever of the user's computers gave it. */
  const coversThisComputer = (accountId: string) =>
    isEnabled(accountId) && record.isKept(accountId, null, storage.masterKey(accountId));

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

  async function escrow(masterKey: Buffer, accountId: string): Promise<void> {
    const request = requestsFor(accountId);
    const challengeSecret = randomBytes(32).toString('hex');
    const serverMaterial = await recovery.wrapMEKForRecovery(masterKey, accountId, challengeSecret);
    await recovery.setupRecovery(request, { ...serverMaterial, challengeSecret });
    record.noteKept(accountId, masterKey, null);
    // The time tells later whether another computer has replaced the key.
    const kept = await recovery.checkRecoveryAvailable(request).catch(() => null);
    if (kept) record.noteKept(accountId, masterKey, kept.createdAt);
  }

  /** Only while the service keeps nothing for the account, or what it was given from here. */
  async function giveKey(accountId: string): Promise<void> {
    if (record.isKnownToOthers(accountId, storage.masterKey(accountId))) {
      storage.adoptMasterKey(randomBytes(KEY_SIZE), accountId);
      await relinkLibraryKeys();
    }
    await escrow(storage.masterKey(accountId), accountId);
  }

  async function setupRecovery(accountId: string): Promise<{ ok: true }> {
    if (!isEnabled(accountId)) throw userError('ENCRYPTION_OFF', 'Encrypted storage not enabled');
    const { available, createdAt } = await recovery.checkRecoveryAvailable(requestsFor(accountId));
    if (available && !record.isKept(accountId, createdAt)) {
      throw userError(
        'RECOVERY_KEY_IN_USE',
        'Your account keeps a recovery key that may belong to another computer. Choose "Recover on this device" first, so that its recordings can still be opened.',
      );
    }
    await giveKey(accountId);
    return { ok: true };
  }

  /** Sees to it once per run and account that the account service holds the master key. Never fails. */
  async function ensureEncryptionRecovery(): Promise<void> {
    const accountId = account.signedInUserId();
    if (!accountId || !isEnabled(accountId) || recoverySetupStarted === accountId) return;
    recoverySetupStarted = accountId;
    try {
      const { available, createdAt } = await recovery.checkRecoveryAvailable(requestsFor(accountId));
      const isOurs = record.isKept(accountId, createdAt);
      const isThisKey = record.isKept(accountId, createdAt, storage.masterKey(accountId));
      if (!available || (isOurs && !isThisKey)) await giveKey(accountId);
      else if (!isOurs) withOtherKey = accountId;
    } catch (error) {
      if (recoverySetupStarted === accountId) recoverySetupStarted = '';
      console.warn('encryption recovery setup', reasonOf(error));
    }
  }

  return {
    setupRecovery,
    ensureEncryptionRecovery,

    async checkRecoveryAvailable(): Promise<RecoveryState> {
      const accountId = account.signedInUserId();
      const { available, createdAt } = await recovery.checkRecoveryAvailable(account.adminFetch);
      return { available, createdAt, coversThisComputer: available && coversThisComputer(accountId) };
    },

    /** Whether what the user records here is lost with the keys of this computer, until they recover their key on it. */
    needsRecovery(): boolean {
      const accountId = account.signedInUserId();
      return accountId !== '' && accountId === withOtherKey && !coversThisComputer(accountId);
    },

    initiateRecovery: (accountId: string) => recovery.initiateRecovery(requestsFor(accountId), accountId),

    async completeRecovery(accountId: string, verificationId: string, code: string): Promise<CompletedRecovery> {
      // The service releases the key once: find out first whether it can be kept.
      storage.checkKeysCanBeKept();
      await recovery.recoverMEKOnNewMachine(requestsFor(accountId), accountId, code, verificationId, async (key) => {
        try {
          storage.adoptMasterKey(key, accountId);
          record.noteKept(accountId, key, null);
        } catch (error) {
          await escrow(key, accountId).catch((reason) => console.error('encryption recovery setup', reason));
          throw error;
        }
      });
      const closed = withTimeout(onRecovered(), COUNTING_LIMIT_MS);
      recoverySetupStarted = '';
      await ensureEncryptionRecovery();
      return { ok: true, closed: (await closed) ?? null };
    },
  };
}
