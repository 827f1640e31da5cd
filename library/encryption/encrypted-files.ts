import { type BigIntStats, createReadStream, renameSync, statSync } from 'node:fs';
import { type FileHandle, open, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { pipeline, type Readable, type Transform } from 'node:stream';
import { encryptionReady } from '../../account/secret-file';
import { ignoreNotOwnerError } from '../../core/copy-file';
import { writeStateFileSync } from '../../core/state-file';
import { withExclusiveLock } from '../file-lock';
import { ensureLocal } from '../folders';
import {
  CHUNK_SIZE,
  createDecryptStream,
  createEncryptStream,
  createPlaintextReadStream,
  encryptedSize,
  encryptSmall,
  isEncryptedFile,
  plaintextSize,
  readHeaderBytes,
  readPlaintextBuffer,
} from './encrypted-container';
import { checkAccess } from './encrypted-owner';
import { EncryptionError, errorMessageOf, notInitialized } from './encryption-error';
import { createKeyRing, type KeyPlaces } from './key-ring';
import { createRecoveryRecord } from './recovery-record';

/** Larger files are encrypted in chunks, so that memory stays bounded and players can seek. */
const SMALL_FILE_LIMIT = 10 * 1024 * 1024;

/** How often to try to encrypt a file that is written to meanwhile. */
const ATTEMPTS = 3;

export type EncryptedFile =
  | { encrypted: true; method: 'small' | 'stream'; size: number }
  | { encrypted: false; reason: 'disabled' | 'already_encrypted' };

export type StorageStatus = {
  enabled: boolean;
  available: boolean;
  reason: 'not_initialized' | 'no_master_key' | null;
};

type UserId = string | null | undefined;

export type EncryptedFiles = ReturnType<typeof createEncryptedFiles>;

/**
 * Encrypts files in place and decrypts them for their owner. It can't do so until `init` has opened the master key, or
 * a recovery has brought one.
 */
export function createEncryptedFiles(places: KeyPlaces) {
  const recoveryRecord = createRecoveryRecord(places.userDataFolder);
  const keys = createKeyRing(places, recoveryRecord);

  /** Opens the keys. `ok` is false if the system can't protect them. Throws if the master key can't be decrypted. */
  function init(accountId?: string): { ok: true } | { ok: false; error: string; code: string } {
    try {
      keys.open(accountId);
      return { ok: true };
    } catch (error) {
      if (!(error instanceof EncryptionError) || error.code !== 'KEYCHAIN_UNAVAILABLE') throw error;
      return { ok: false, error: error.message, code: error.code };
    }
  }

  /**
   * Whether files can be encrypted for the account. Without an id, for the account that uses the key in the user-data
   * folder.
   */
  const isEnabled = (accountId = '') => keys.isUsable(accountId);

  /**
   * Whether the keyring is open. If it is and files still can't be encrypted, the master key was made with another
   * keyring, and has to be recovered.
   */
  const keyringIsOpen = () => encryptionReady(places.secureStorage);

  function status(accountId?: string): StorageStatus {
    const reason = isEnabled(accountId) ? null : 'no_master_key';
    return {
      enabled: isEnabled(accountId),
      available: keyringIsOpen(),
      reason: keys.isOpen() ? reason : 'not_initialized',
    };
  }

  // --- Writing ------------------------------------------------------------------------------------------------------

  /**
   * Encrypts a file in place, under its lock. Some code writes to files without asking for the lock, so this starts again
   * if the file has changed meanwhile. The plain file is replaced only at the very end, so no failure can damage it.
   */
  async function encryptFile(
    path: string,
    ownerId: string,
    { skipIfDisabled = false }: { skipIfDisabled?: boolean } = {},
  ): Promise<EncryptedFile> {
    if (!isEnabled(ownerId)) {
      if (skipIfDisabled) return { encrypted: false, reason: 'disabled' };
      throw notInitialized();
    }
    return withExclusiveLock(path, async () => {
      for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
        if (isEncryptedFile(path)) return { encrypted: false, reason: 'already_encrypted' };
        const plain = await stat(path, { bigint: true });
        if (await encryptUnchanged(path, ownerId, plain)) {
          const size = Number(plain.size);
          return { encrypted: true, method: size > SMALL_FILE_LIMIT ? 'stream' : 'small', size };
        }
      }
      throw new EncryptionError('FILE_BUSY', 'The file kept changing while it was being encrypted.');
    });
  }

  /** Encrypts a file. If something writes to it meanwhile, returns false and leaves it plain, so that nothing is lost. */
  async function encryptUnchanged(path: string, ownerId: string, plain: BigIntStats): Promise<boolean> {
    const key = keys.getOrCreateDek(path, ownerId);
    const temporary = `${path}.tmp`;
    let placed = false;
    try {
      await rm(temporary, { force: true });
      const file = await open(temporary, 'wx', Number(plain.mode) & 0o777);
      let complete: boolean;
      try {
        complete = await writeCiphertext(file, path, key.dek, ownerId, Number(plain.size));
        // The library takes the date of a recording from its file if there is no other source.
        await file.utimes(plain.atime, plain.mtime).catch(ignoreNotOwnerError);
        await file.sync();
      } finally {
        await file.close();
      }
      // Don't await anything between this check and the rename, so that no change can get lost.
      const now = statSync(path, { bigint: true });
      if (complete && now.ino === plain.ino && now.size === plain.size && now.mtimeNs === plain.mtimeNs) {
        keys.place(path, key, readHeaderBytes(temporary), () => renameSync(temporary, path));
        placed = true;
      }
      return placed;
    } finally {
      if (!placed) {
        keys.giveUp(key);
        await rm(temporary, { force: true });
      }
    }
  }

  /** Writes the encrypted file. Returns whether its length is right for the plaintext. */
  async function writeCiphertext(file: FileHandle, path: string, dek: Buffer, ownerId: string, size: number) {
    const chunked = size > SMALL_FILE_LIMIT;
    if (chunked) {
      await writeFile(file, readThrough(path, createEncryptStream(dek, ownerId)));
    } else await file.writeFile(encryptSmall(await readFile(path), dek, ownerId));
    return (await file.stat()).size === encryptedSize(size, chunked);
  }

  function writeEncrypted(path: string, content: string | Uint8Array, ownerId: UserId): { encrypted: true } {
    if (!ownerId) throw new EncryptionError('NO_ACCOUNT', 'Cannot write encrypted data: no account ID provided');
    if (!isEnabled(ownerId)) {
      throw new EncryptionError(
        'ENCRYPTION_UNAVAILABLE',
        'Cannot save: encrypted storage unavailable. On Linux, it needs libsecret and a default keyring that is open.',
      );
    }
    const key = keys.getOrCreateDek(path, ownerId);
    try {
      const file = encryptSmall(content, key.dek, ownerId);
      ensureLocal(path);
      keys.place(path, key, file, () => writeStateFileSync(path, file));
    } catch (error) {
      keys.giveUp(key);
      throw error;
    }
    return { encrypted: true };
  }

  // --- Reading ------------------------------------------------------------------------------------------------------

  /** Returns the key of a file, but only to its owner. */
  function loadDek(path: string, userId: UserId): Buffer {
    if (!keys.isOpen()) throw notInitialized();
    const { ownerId } = checkAccess(readHeaderBytes(path), userId);
    return keys.dekOf(path, ownerId);
  }

  /** Reads a whole file synchronously, so only for texts and pictures. Recordings are streamed. */
  function readPlainBytes(path: string, userId: UserId): Buffer {
    return readPlaintextBuffer(path, loadDek(path, userId));
  }

  /** Decrypts a whole file as a stream. Damaged chunks come as zeros. Fails at the end if the file is incomplete. */
  function createDecryptionStream(path: string, userId: UserId): Readable {
    return readThrough(path, createDecryptStream(loadDek(path, userId), noteDamage(path)));
  }

  return {
    init,
    status,
    isEnabled,
    keyringIsOpen,
    isEncrypted: isEncryptedFile,
    getOrCreateMasterKey: keys.getOrCreateMasterKey,
    formerMasterKeys: keys.formerMasterKeys,
    adoptMasterKey: keys.adoptMasterKey,
    checkKeysCanBeKept: keys.checkKeysCanBeKept,
    recoveryRecord,
    relinkLibraryKeys: keys.relinkLibraryKeys,
    encryptFile,
    writeEncrypted,
    loadDek,
    /** Also checks that the user may read the file. */
    plaintextSize(path: string, userId: UserId): number {
      loadDek(path, userId);
      return plaintextSize(path);
    },
    readPlaintextRange: (path: string, userId: UserId, start?: number, end?: number): Readable =>
      createPlaintextReadStream(path, loadDek(path, userId), start, end, noteDamage(path)),
    readPlainBytes,
    createDecryptionStream,
  };
}

const noteDamage = (path: string) => (error: unknown) =>
  console.warn('tavlo: a part of a file is damaged', path, errorMessageOf(error));

/** Sends a file through a transform. If the file can't be read, the returned stream fails too. */
function readThrough(path: string, transform: Transform): Transform {
  return pipeline(createReadStream(path, { highWaterMark: CHUNK_SIZE }), transform, () => {});
}
