import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { readOwner, safeAccountId } from '../../account/account-home';
import type { SecureStorage } from '../../platform';
import { namesIn } from '../folders';
import { KEY_SIZE } from './data-keys';
import { EncryptionError } from './encryption-error';
import {
  accountMasterKeyPath,
  fingerprintOf,
  formerMasterKeyPaths,
  keepMasterKey,
  keepPreviousMasterKeys,
  masterKeyPath,
  readMasterKey,
  readOrMakeMasterKey,
  requireSecureStorage,
  storeMasterKey,
  writeKeyFile,
} from './key-files';
import type { RecoveryRecord } from './recovery-record';

type Outside = { secureStorage: SecureStorage; userDataFolder: string; record: RecoveryRecord };

/** The master keys of this computer: one for each account, and all that were replaced. */
export function createMasterKeys({ secureStorage, userDataFolder, record }: Outside) {
  const rootKeyPath = masterKeyPath(userDataFolder);
  let isOpen = false;
  /** The keys that were read so far, by the path of their file. Null for a key that doesn't open. */
  const keysRead = new Map<string, Buffer | null>();
  /** Replaced keys that came with a library, by their fingerprints. */
  const keysFromLibraries = new Map<string, Buffer>();
  /** The account that uses the key of the user-data folder itself. Empty until that has to be known. */
  let rootAccountId = '';

  /** Whether there is a key. Its file may have been deleted while the key is in use. */
  const hasKey = (path: string) => Boolean(keysRead.get(path)) || existsSync(path);

  /** Returns the path of an account's key, whether there is one yet or not. */
  function pathOf(accountId: string): string {
    const own = accountMasterKeyPath(userDataFolder, accountId);
    if (!own) return rootKeyPath; // no account was given
    if (hasKey(own)) return own;
    // If nobody owns the library root yet, the first account that needs a key uses the one of the user-data folder.
    rootAccountId ||= readOwner(userDataFolder) || accountId;
    return accountId === rootAccountId ? rootKeyPath : own;
  }

  /**
   * Reads a key, or returns null if it doesn't open. Such a key stays on the disk: the keyring that opens it may come
   * back.
   */
  function readKey(path: string): Buffer | null {
    let key = keysRead.get(path);
    if (key === undefined) {
      try {
        key = readMasterKey(path, secureStorage);
      } catch {
        key = null;
      }
      keysRead.set(path, key);
    }
    return key;
  }

  const accountIds = () => namesIn(join(userDataFolder, 'accounts')).filter(safeAccountId);
  const keyPaths = () =>
    [rootKeyPath, ...accountIds().map((id) => accountMasterKeyPath(userDataFolder, id))].filter(hasKey);

  /**
   * Earlier versions had one key for all accounts of a computer, and the account service keeps it for each of them.
   * Each account first gets a copy of it, because the service's key has to open what the account records from now on.
   * It gets a key of its own as soon as that can be sent to the service.
   */
  function endSharing() {
    if (record.exists()) return;
    const shared = existsSync(rootKeyPath) ? readKey(rootKeyPath) : null;
    const owner = readOwner(userDataFolder);
    const sharers = shared ? accountIds() : [];
    for (const accountId of sharers) {
      const own = accountMasterKeyPath(userDataFolder, accountId);
      if (accountId !== owner && !existsSync(own)) writeKeyFile(own, readFileSync(rootKeyPath));
    }
    record.begin(sharers, shared);
  }

  /** Returns the account's key, or null if there is none here that opens. */
  const currentKey = (accountId: string) => (hasKey(pathOf(accountId)) ? readKey(pathOf(accountId)) : null);

  /**
   * Returns the account's key, and creates it if there is none. Also stores it again if its file was deleted. Throws if
   * there is a key that doesn't open.
   */
  function getOrCreateKey(accountId: string): Buffer {
    const path = pathOf(accountId);
    const key = currentKey(accountId) ?? readOrMakeMasterKey(path, secureStorage);
    if (!existsSync(path)) storeMasterKey(path, key, secureStorage);
    keysRead.set(path, key);
    return key;
  }

  /** Keeps a second copy of each key. Earlier versions only did so when the program itself replaced a key. */
  function keepCurrentKeys() {
    try {
      for (const path of keyPaths()) keepMasterKey(path);
    } catch (error) {
      console.warn('tavlo: a master key has no second copy yet', error);
    }
  }

  return {
    /** Opens the key of an account, or creates it. Without an id, uses the one in the user-data folder. */
    open(accountId = '') {
      requireSecureStorage(secureStorage);
      keysRead.clear();
      keepPreviousMasterKeys(rootKeyPath);
      endSharing();
      getOrCreateKey(accountId);
      keepCurrentKeys();
      isOpen = true;
    },
    isOpen: () => isOpen,
    /** Whether something can be encrypted for the account. If it has no key yet, it gets one when that is needed. */
    isUsable: (accountId: string) => isOpen && (currentKey(accountId) !== null || !existsSync(pathOf(accountId))),
    currentKey,
    getOrCreateKey,

    /**
     * Yields every master key that may open a data key on this computer. Nearly always it is the account's current one,
     * which comes first.
     */
    *allFor(accountId: string): Generator<Buffer> {
      const own = currentKey(accountId);
      if (own) yield own;
      const paths = keyPaths();
      yield* [...paths, ...paths.flatMap(formerMasterKeyPaths)].flatMap((path) => readKey(path) ?? []);
      yield* keysFromLibraries.values();
    },

    /** Replaces the account's key. The previous one is kept, because it still opens what was encrypted with it. */
    adopt(key: Buffer, accountId = '') {
      if (key.length !== KEY_SIZE) throw new EncryptionError('INVALID_MEK', 'Invalid master key');
      if (currentKey(accountId)) getOrCreateKey(accountId); // stores the previous key again if its file was deleted
      const path = pathOf(accountId);
      if (existsSync(path) && !readKey(path)?.equals(key)) keepMasterKey(path);
      storeMasterKey(path, key, secureStorage);
      keysRead.set(path, key);
      isOpen = true;
    },

    /** Returns the keys that were replaced by the account's current one. */
    formerOf(accountId: string): Buffer[] {
      const keys = formerMasterKeyPaths(pathOf(accountId)).flatMap((path) => readKey(path) ?? []);
      return keys.filter((key) => !currentKey(accountId)?.equals(key));
    },
    /** Adds a replaced key that came with a library. */
    addFromLibrary: (key: Buffer) => void keysFromLibraries.set(fingerprintOf(key), key),
  };
}
