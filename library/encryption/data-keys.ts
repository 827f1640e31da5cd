import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { closeSync, existsSync, fsyncSync, mkdirSync, openSync, readFileSync, renameSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { encryptionReady } from '../../account/secret-file';
import { writeStateFileSync } from '../../core/state-file';
import type { SecureStorage } from '../../platform';
import { IV_SIZE, TAG_SIZE } from './encrypted-container';
import { EncryptionError, reasonOf } from './encryption-error';

/**
 * One master key per user-data folder wraps one data key per encrypted file. Both reach the disk only inside files
 * that the operating system's secure storage has encrypted.
 */

export const KEY_SIZE = 32;

/** A data key encrypted under the master key. */
export type WrappedDek = { iv: Buffer; wrapped: Buffer; tag: Buffer };

// --- Master key -----------------------------------------------------------------------------------------------------

export function masterKeyPath(userDataFolder: string): string {
  return join(userDataFolder, 'mek.bin');
}

export function requireSecureStorage(secureStorage: SecureStorage | null | undefined): void {
  if (typeof secureStorage?.available !== 'function') {
    throw new EncryptionError('NO_SAFE_STORAGE', 'Secure storage is missing.');
  }
  if (!encryptionReady(secureStorage)) {
    throw new EncryptionError(
      'KEYCHAIN_UNAVAILABLE',
      'OS keychain encryption is not available. On Linux, install and configure libsecret.',
    );
  }
}

/** Reads the master key, or makes it at the first start. One that is there but cannot be read is never replaced. */
export function getMasterKey(secureStorage: SecureStorage, userDataFolder: string): Buffer {
  requireSecureStorage(secureStorage);
  const path = masterKeyPath(userDataFolder);
  if (existsSync(path)) return readMasterKey(path, secureStorage);
  const key = randomBytes(KEY_SIZE);
  storeMasterKey(key, secureStorage, userDataFolder);
  return key;
}

export function readMasterKey(path: string, secureStorage: SecureStorage): Buffer {
  try {
    const key = Buffer.from(secureStorage.decrypt(readFileSync(path)), 'hex');
    if (key.length !== KEY_SIZE) throw new Error('it is not a key');
    return key;
  } catch (error) {
    console.warn('Could not decrypt mek.bin; leaving the file in place.', reasonOf(error));
    throw new EncryptionError('MEK_DECRYPT_FAILED', `Failed to decrypt master key: ${reasonOf(error)}`, error);
  }
}

export function storeMasterKey(key: Buffer, secureStorage: SecureStorage, userDataFolder: string): void {
  try {
    writeKeyFile(masterKeyPath(userDataFolder), secureStorage.encrypt(key.toString('hex')));
  } catch (error) {
    throw new EncryptionError('MEK_STORE_FAILED', `Failed to store master key: ${reasonOf(error)}`, error);
  }
}

/** Durable once it returns, name included: what the key opens may lie on another disk, written a moment later. */
export function writeKeyFile(path: string, content: Uint8Array | string): void {
  const folder = dirname(path);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeStateFileSync(path, content);
  if (process.platform === 'win32') return; // folders cannot be flushed there
  const file = openSync(folder, 'r');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

// --- Data keys ------------------------------------------------------------------------------------------------------

export function generateDek(): Buffer {
  return randomBytes(KEY_SIZE);
}

export function wrapDek(dek: Buffer, masterKey: Buffer): WrappedDek {
  const iv = randomBytes(IV_SIZE);
  const cipher = createCipheriv('aes-256-gcm', masterKey, iv);
  const wrapped = Buffer.concat([cipher.update(dek), cipher.final()]);
  return { iv, wrapped, tag: cipher.getAuthTag() };
}

export function unwrapDek({ iv, wrapped, tag }: WrappedDek, masterKey: Buffer): Buffer {
  try {
    const decipher = createDecipheriv('aes-256-gcm', masterKey, iv).setAuthTag(tag);
    return Buffer.concat([decipher.update(wrapped), decipher.final()]);
  } catch (error) {
    throw new EncryptionError('DEK_UNWRAP_FAILED', `Failed to unwrap DEK: ${reasonOf(error)}`, error);
  }
}

export function serializeWrappedDek({ iv, wrapped, tag }: WrappedDek): string {
  return Buffer.concat([iv, wrapped, tag]).toString('hex');
}

export function deserializeWrappedDek(text: string): WrappedDek {
  const bytes = Buffer.from(text, 'hex');
  if (bytes.length < IV_SIZE + TAG_SIZE) {
    throw new EncryptionError('INVALID_WRAPPED_DEK', 'Invalid wrapped DEK format');
  }
  const tagStart = bytes.length - TAG_SIZE;
  return {
    iv: bytes.subarray(0, IV_SIZE),
    wrapped: bytes.subarray(IV_SIZE, tagStart),
    tag: bytes.subarray(tagStart),
  };
}

// --- Data-key files -------------------------------------------------------------------------------------------------

/** A file's key is found by its exact absolute path: one that moves takes its key along through `relocateDek`. */
export function itemIdFromPath(path: string): string {
  return createHash('sha256').update(resolve(path)).digest('hex').slice(0, 32);
}

export function dekFolder(userDataFolder: string): string {
  return join(userDataFolder, 'deks');
}

export function ownerWrappedDekPath(userDataFolder: string, itemId: string): string {
  return join(dekFolder(userDataFolder), `${itemId}.bin`);
}

/** Where a key waits that could not be opened, until content written under a new one is in place. */
export function formerDekPath(userDataFolder: string, itemId: string): string {
  return `${ownerWrappedDekPath(userDataFolder, itemId)}.old`;
}

export function storeOwnerWrappedDek(
  userDataFolder: string,
  itemId: string,
  text: string,
  secureStorage: SecureStorage,
): void {
  try {
    writeKeyFile(ownerWrappedDekPath(userDataFolder, itemId), secureStorage.encrypt(text));
  } catch (error) {
    throw new EncryptionError('OWNER_DEK_STORE_FAILED', `Failed to store owner wrapped DEK: ${reasonOf(error)}`, error);
  }
}

export function loadOwnerWrappedDek(userDataFolder: string, itemId: string, secureStorage: SecureStorage): string {
  const path = ownerWrappedDekPath(userDataFolder, itemId);
  if (!existsSync(path)) throw new EncryptionError('OWNER_DEK_NOT_FOUND', 'Owner wrapped DEK not found');
  try {
    return secureStorage.decrypt(readFileSync(path));
  } catch (error) {
    console.warn(`Could not decrypt owner DEK ${itemId}; leaving the file in place.`, reasonOf(error));
    throw new EncryptionError('OWNER_DEK_LOAD_FAILED', `Failed to load owner wrapped DEK: ${reasonOf(error)}`, error);
  }
}

/** Moves the key of a file that moves; false when there is none. Throws when it is there but stays. */
export function relocateDek(userDataFolder: string, oldPath: string, newPath: string): boolean {
  if (!userDataFolder || !oldPath || !newPath || resolve(oldPath) === resolve(newPath)) return false;
  const [from, to] = [oldPath, newPath].map((path) => ownerWrappedDekPath(userDataFolder, itemIdFromPath(path)));
  if (!from || !to || !existsSync(from)) return false;
  renameSync(from, to);
  return true;
}
