import { randomBytes } from 'node:crypto';
import type { Account } from '../../account/account';
import type { RecoveryNeed } from '../../account/account-status';
import { accountChangedError } from '../../account/library-context';
import { createSerialQueue } from '../../core/serial-queue';
import { withTimeout } from '../../core/time-limit';
import { userError } from '../../core/user-error';
import { KEY_SIZE } from './data-keys';
import type { EncryptedFiles } from './encrypted-files';
import * as recovery from './encrypted-recovery';
import { errorMessageOf } from './encryption-error';
import type { ClosedRecordings } from './key-ring';

type Outside = {
  storage: EncryptedFiles;
  account: Pick<Account, 'signedInUserId' | 'adminFetch'>;
  isEnabled: (accountId: string) => boolean;
  /** Encrypts all keys of the account's library with its present master key. */
  relinkLibraryKeys: () => Promise<unknown>;
  /** Called when a recovered key is in use. Returns how many recordings it doesn't open, or null if that is unknown. */
  onRecovered: () => Promise<ClosedRecordings | null>;
};

/** `coversThisComputer`: whether the key that the service keeps opens the recordings made here. */
export type RecoveryState = recovery.RecoveryAvailability & { coversThisComputer: boolean };

/** `closed`: how many recordings still don't open, or null if counting them takes too long. */
export type CompletedRecovery = { ok: true; closed: ClosedRecordings | null };

/**
 * How long to count the recordings that don't open. With years of recordings on a hard disk, nobody would wait for the
 * end.
 */
const COUNTING_LIMIT_MS = 30_000;

/** When to try again if the service failed at startup: the program may run for weeks. */
const RETRY_AFTER_MS = 10 * 60_000;

/**
 * Sends the account's master key to the account service, and gets it back from there.
 *
 * The service keeps one key for each account. It may be the last key to the recordings of another computer, or to those
 * of this one before it lost its own key. So a computer may only replace that key if it still has it.
 */
export function createKeyRecovery({ storage, account, isEnabled, relinkLibraryKeys, onRecovered }: Outside) {
  const record = storage.recoveryRecord;
  const inTurn = createSerialQueue();
  /** The account whose master key the service has, or is about to get. Empty if that has to be checked again. */
  let recoverySetupStartedFor = '';
  let retry: NodeJS.Timeout | undefined;
  /** The accounts for which the service keeps a key that isn't on this computer. */
  const withOtherKey = new Set<string>();

  /**
   * Returns a function for requests in the name of one account. It throws if another account is signed in before or
   * after the request.
   */
  function requestsFor(accountId: string): recovery.AccountRequest {
    const sameAccount = () => {
      if (account.signedInUserId() === accountId) return;
      throw accountChangedError();
    };
    return async (path, options) => {
      sameAccount();
      const answer = await account.adminFetch(path, options);
      sameAccount();
      return answer;
    };
  }

  /** Sends the account's master key to the service, which replaces the one that it has. */
  async function sendKey(accountId: string): Promise<void> {
    // In earlier versions, accounts shared a key. An account that still has it first gets a key of its own.
    if (record.isKnownToOthers(accountId, storage.getOrCreateMasterKey(accountId))) {
      storage.adoptMasterKey(randomBytes(KEY_SIZE), accountId);
      await relinkLibraryKeys();
    }
    const masterKey = storage.getOrCreateMasterKey(accountId);
    const request = requestsFor(accountId);
    const challengeSecret = randomBytes(32).toString('hex');
    const serverMaterial = await recovery.wrapMEKForRecovery(masterKey, accountId, challengeSecret);
    await recovery.setupRecovery(request, { ...serverMaterial, challengeSecret });
    // This time shows later whether another computer has replaced the key. If the service doesn't answer now, assume that
    // it has stored the time that was sent with the key.
    const { createdAt } = await recovery.checkRecoveryAvailable(request).catch(() => serverMaterial);
    record.noteKept(accountId, masterKey, createdAt);
  }

  /**
   * Makes sure that the service has the key that is in use here. Returns false if it keeps one that isn't on this
   * computer.
   */
  const keepWithService = (accountId: string): Promise<boolean> =>
    inTurn(async () => {
      const { available, createdAt } = await recovery.checkRecoveryAvailable(requestsFor(accountId));
      const currentKey = storage.getOrCreateMasterKey(accountId);
      const keysHere = [currentKey, ...storage.formerMasterKeys(accountId)];
      const keyAtService = keysHere.find((key) => available && record.isKept(accountId, createdAt, key));
      if (available && !keyAtService) {
        withOtherKey.add(accountId);
        return false;
      }
      withOtherKey.delete(accountId);
      // Don't send a key that the service has already: with a new time, the user's other computers would no longer
      // recognise it.
      if (keyAtService !== currentKey || record.isKnownToOthers(accountId, currentKey)) await sendKey(accountId);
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

  /** Makes sure that the account service has the master key, once per run and account. Never throws. */
  async function ensureEncryptionRecovery(): Promise<void> {
    const accountId = account.signedInUserId();
    if (!accountId || !isEnabled(accountId) || recoverySetupStartedFor === accountId) return;
    recoverySetupStartedFor = accountId;
    try {
      await keepWithService(accountId);
    } catch (error) {
      if (recoverySetupStartedFor === accountId) recoverySetupStartedFor = '';
      clearTimeout(retry);
      retry = setTimeout(ensureEncryptionRecovery, RETRY_AFTER_MS).unref();
      console.warn('encryption recovery setup', errorMessageOf(error));
    }
  }

  return {
    setupRecovery,
    ensureEncryptionRecovery,

    async checkRecoveryAvailable(): Promise<RecoveryState> {
      const accountId = account.signedInUserId();
      const { available, createdAt } = await recovery.checkRecoveryAvailable(account.adminFetch);
      const coversThisComputer =
        available &&
        isEnabled(accountId) &&
        record.isKept(accountId, createdAt, storage.getOrCreateMasterKey(accountId));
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
      // Ask for the time first: if another computer replaces the key after this, the time no longer matches.
      const { createdAt } = await recovery.checkRecoveryAvailable(request);
      const key = await recovery.recoverMEKOnNewMachine(request, accountId, code, verificationId);
      storage.adoptMasterKey(key, accountId);
      record.noteKept(accountId, key, createdAt);
      withOtherKey.delete(accountId);
      const closed = withTimeout(onRecovered(), COUNTING_LIMIT_MS);
      recoverySetupStartedFor = '';
      await ensureEncryptionRecovery();
      return { ok: true, closed: (await closed) ?? null };
    },
  };
}
