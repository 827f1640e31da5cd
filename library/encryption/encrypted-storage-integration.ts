import { randomBytes, randomUUID } from 'node:crypto';
import { constants, createReadStream, mkdirSync, readFileSync } from 'node:fs';
import { chmod, copyFile, mkdir, open, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import type { Readable } from 'node:stream';
import type { Account } from '../../account/account';
import { writeStateFileSync } from '../../core/state-file';
import { userError } from '../../core/user-error';
import type { SecureStorage } from '../../platform';
import type { Catalogue } from '../catalogue/catalogue';
import { withFileShared } from '../file-lock';
import { isEncryptedFile } from './encrypted-container';
import * as recovery from './encrypted-recovery';
import { EncryptionError, notInitialized, reasonOf } from './encryption-error';
import { createStorageEncrypted, type EncryptedFile, type StorageStatus } from './storage-encrypted';
import { createStorageMigration, type MigrationProgress, type MigrationStatus } from './storage-migration';

export type EncryptionStatus =
  | { initialized: false; enabled: false; migrationStatus: null }
  | ({ initialized: true; migrationStatus: MigrationStatus | null } & StorageStatus);

export type EncryptionStart =
  { ok: true; alreadyInitialized: true } | { ok: true; enabled: boolean } | { ok: false; error: string; code: string };

export type MigrationStart =
  | { started: true }
  | { started: false; reason: 'already_running' | 'encryption_not_enabled' }
  | { started: false; reason: 'already_completed'; status: MigrationStatus };

type Outside = {
  secureStorage: SecureStorage;
  userDataFolder: string;
  /** The account now bound and its library folder, both empty when there is none. */
  libraryContext: () => { accountId: string; folder: string };
  /** The folder that the user chose, with the libraries of all accounts. */
  libraryRoot: () => string;
  /** Where earlier versions kept the meetings of the bound account. */
  olderMeetingFolders: () => string[];
  catalogue: Pick<Catalogue, 'all'>;
  account: Pick<Account, 'signedInUserId' | 'adminFetch'>;
  onMigrationProgress: (progress: MigrationProgress) => void;
};

export type EncryptedStorage = ReturnType<typeof createEncryptedStorage>;

/**
 * Encryption at rest as the rest of the program sees it. It is on whenever the operating system can protect the keys;
 * otherwise everything here reads and writes plain files.
 */
export function createEncryptedStorage(outside: Outside) {
  const { userDataFolder, libraryContext, libraryRoot, olderMeetingFolders, account } = outside;
  const storage = createStorageEncrypted({
    secureStorage: outside.secureStorage,
    userDataFolder,
    libraryFolder: () => libraryContext().folder,
  });
  const migration = createStorageMigration({ ...outside, storage, onProgress: outside.onMigrationProgress });
  let initialized = false;
  let migrationStarted = false;
  /** The account whose master key is with the account service, or on its way there. */
  let recoverySetupStarted = '';

  const isEnabled = () => initialized && storage.isEnabled();
  const isEncrypted = (path: string) => isEnabled() && isEncryptedFile(path);

  function start() {
    if (!initialized) migration.init();
    initialized = true;
    storage.wrapKeysAnew(libraryRoot()).catch((error) => console.error('tavlo: keys could not be wrapped anew', error));
  }

  function init(): EncryptionStart {
    if (initialized) return { ok: true, alreadyInitialized: true };
    let failure: { error: string; code: string };
    try {
      const result = storage.init();
      if (result.ok) {
        start();
        return { ok: true, enabled: storage.isEnabled() };
      }
      failure = { error: result.error, code: result.code };
    } catch (error) {
      failure = { error: reasonOf(error), code: error instanceof EncryptionError ? error.code : 'INIT_FAILED' };
    }
    console.warn('Encrypted storage unavailable:', failure.error);
    return { ok: false, ...failure };
  }

  function status(): EncryptionStatus {
    if (!initialized) return { initialized: false, enabled: false, migrationStatus: null };
    return { initialized: true, ...storage.status(), migrationStatus: migration.getStatus() };
  }

  function startMigration(options?: { noDelay?: boolean }): MigrationStart {
    if (migrationStarted) return { started: false, reason: 'already_running' };
    if (!isEnabled()) return { started: false, reason: 'encryption_not_enabled' };
    const before = migration.getStatus();
    if (before?.completed) return { started: false, reason: 'already_completed', status: before };
    migrationStarted = true;
    migration
      .runMigration(options)
      .then(
        (result) => console.info('Encryption migration completed:', result),
        (error) => console.error('Encryption migration failed:', error),
      )
      .finally(() => {
        migrationStarted = false;
      });
    return { started: true };
  }

  // --- Files --------------------------------------------------------------------------------------------------------

  function writePlain(path: string, content: string | Uint8Array) {
    mkdirSync(dirname(path), { recursive: true });
    writeStateFileSync(path, content);
  }

  function writeEncryptedText(path: string, text: string, ownerId: string): { encrypted: boolean } {
    if (isEnabled()) return storage.writeEncrypted(path, text, ownerId);
    writePlain(path, text);
    return { encrypted: false };
  }

  /** Shares the file's lock while it copies. The copy appears whole or not at all. */
  async function copyPlainFile(source: string, destination: string, userId: string): Promise<void> {
    if (resolve(source) === resolve(destination)) return;
    await mkdir(dirname(destination), { recursive: true });
    await withFileShared(source, async () => {
      const temporary = `${destination}-${randomUUID()}.tmp`;
      try {
        if (isEncryptedFile(source)) await decryptTo(temporary, source, userId);
        else {
          await copyFile(source, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
          await chmod(temporary, 0o600);
        }
        await rename(temporary, destination);
      } catch (error) {
        await rm(temporary, { force: true });
        throw error;
      }
    });
  }

  async function decryptTo(path: string, source: string, userId: string) {
    // As plain bytes an encrypted file would pass for a damaged video, and be shared as one.
    if (!isEnabled()) throw notInitialized();
    if (!userId) throw new EncryptionError('NOT_AUTHENTICATED', 'Sign in to access encrypted data.');
    const plaintext = storage.createDecryptionStream(source, userId);
    const file = await open(path, 'wx', 0o600);
    try {
      await writeFile(file, plaintext);
    } finally {
      await file.close();
    }
  }

  // --- Recovery -----------------------------------------------------------------------------------------------------

  /** Requests for one account. Once another has signed in, nothing more is asked and no answer counts. */
  function requestsFor(accountId: string): recovery.AccountRequest {
    const sameAccount = () => {
      if (account.signedInUserId() === accountId) return;
      throw userError('ACCOUNT_CHANGED', 'The signed-in account has changed. Please try again.');
    };
    return async (path, options) => {
      sameAccount();
      const answer = await account.adminFetch(path, options);
      sameAccount();
      return answer;
    };
  }

  async function escrow(masterKey: Buffer, accountId: string): Promise<{ ok: true }> {
    const challengeSecret = randomBytes(32).toString('hex');
    const { serverMaterial } = await recovery.wrapMEKForRecovery(masterKey, accountId, challengeSecret);
    await recovery.setupRecovery(requestsFor(accountId), { ...serverMaterial, challengeSecret });
    return { ok: true };
  }

  async function setupRecovery(accountId: string): Promise<{ ok: true }> {
    if (!isEnabled()) throw userError('ENCRYPTION_OFF', 'Encrypted storage not enabled');
    return escrow(storage.masterKey(), accountId);
  }

  /** Sees to it once per run and account that the account service holds the master key. Never fails. */
  async function ensureEncryptionRecovery(): Promise<void> {
    const accountId = account.signedInUserId();
    if (!accountId || !isEnabled() || recoverySetupStarted === accountId) return;
    recoverySetupStarted = accountId;
    try {
      const { available } = await recovery.checkRecoveryAvailable(requestsFor(accountId));
      if (!available) await setupRecovery(accountId);
    } catch (error) {
      if (recoverySetupStarted === accountId) recoverySetupStarted = '';
      console.warn('encryption recovery setup', reasonOf(error));
    }
  }

  async function completeRecovery(accountId: string, verificationId: string, code: string): Promise<{ ok: true }> {
    // The service releases the key once: find out first whether it can be kept.
    storage.checkKeysCanBeKept();
    await recovery.recoverMEKOnNewMachine(requestsFor(accountId), accountId, code, verificationId, async (key) => {
      try {
        storage.adoptMasterKey(key);
      } catch (error) {
        await escrow(key, accountId).catch((reason) => console.error('encryption recovery setup', reason));
        throw error;
      }
    });
    start();
    void relinkLibraryKeys();
    recoverySetupStarted = '';
    await ensureEncryptionRecovery();
    return { ok: true };
  }

  /** Brings back the keys of a library that was moved or comes from another machine. Runs in the background. */
  async function relinkLibraryKeys(): Promise<void> {
    if (!isEnabled()) return;
    try {
      await storage.relinkLibraryKeys([libraryContext().folder, ...olderMeetingFolders()].filter(Boolean));
    } catch (error) {
      console.error('tavlo: keys of the library could not be linked again', error);
    }
  }

  return {
    init,
    status,
    isEnabled,
    isEncrypted,
    startMigration,
    async encryptFile(
      path: string,
      ownerId: string,
      options?: { skipIfDisabled?: boolean },
    ): Promise<EncryptedFile | { encrypted: false; reason: 'encryption_not_enabled' }> {
      if (!isEnabled()) return { encrypted: false, reason: 'encryption_not_enabled' };
      return storage.encryptFile(path, ownerId, options);
    },
    writeOwnedText(path: string, content: string | Uint8Array, userId: string): void {
      if (userId && isEnabled()) storage.writeEncrypted(path, content, userId);
      else writePlain(path, content);
    },
    writeEncryptedText,
    readEncryptedText: (path: string, userId: string): string =>
      isEnabled() ? storage.readEncrypted(path, userId) : readFileSync(path, 'utf8'),
    createDecryptionStream: (path: string, userId: string): Readable =>
      isEncrypted(path) ? storage.createDecryptionStream(path, userId) : createReadStream(path),
    copyPlainFile,
    plaintextSize: storage.plaintextSize,
    readPlaintextRange: storage.readPlaintextRange,
    readPlainBytes: storage.readPlainBytes,
    setupRecovery,
    checkRecoveryAvailable: () => recovery.checkRecoveryAvailable(account.adminFetch),
    initiateRecovery: (accountId: string) => recovery.initiateRecovery(requestsFor(accountId), accountId),
    completeRecovery,
    ensureEncryptionRecovery,
    relinkLibraryKeys,
  };
}
