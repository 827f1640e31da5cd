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

/** The master keys of this computer: one for each account, and all that they have replaced. */
export function createMasterKeys({ secureStorage, userDataFolder, record }: Outside) {
  const rootKeyPath = masterKeyPath(userDataFolder);
  let isOpen = false;
  /** By the file that holds it; null for one that does not open. */
  const read = new Map<string, Buffer | null>();
  /** Replaced keys that a library has brought along, by their fingerprints. */
  const brought = new Map<string, Buffer>();
  /** The account that uses the key of the user-data folder itself. */
  let rootAccountId = '';

  /** Somebody may delete the file of a key that is in use. */
  const isHere = (path: string) => Boolean(read.get(path)) || existsSync(path);

  function pathOf(accountId: string): string {
    const own = accountMasterKeyPath(userDataFolder, accountId);
    if (!own || isHere(own)) return own || rootKeyPath;
    rootAccountId ||= readOwner(userDataFolder) || accountId;
    return accountId === rootAccountId ? rootKeyPath : own;
  }

  /** A key that does not open stays on the disk: the keyring that opens it may come back. */
  function keyAt(path: string): Buffer | null {
    let key = read.get(path);
    if (key === undefined) {
      try {
        key = readMasterKey(path, secureStorage);
      } catch {
        key = null;
      }
      read.set(path, key);
    }
    return key;
  }

  const accountIds = () => namesIn(join(userDataFolder, 'accounts')).filter(safeAccountId);
  const keyPaths = () =>
    [rootKeyPath, ...accountIds().map((id) => accountMasterKeyPath(userDataFolder, id))].filter(isHere);

  /**
   * Earlier versions had one key for all accounts of a computer, and the account service keeps it for each of them.
   * Each account goes on with its own copy, or the service's would not open what it records from now on. It gets
   * another key as soon as the service can be given that one.
   */
  function endSharing() {
    if (record.exists()) return;
    const shared = existsSync(rootKeyPath) ? keyAt(rootKeyPath) : null;
    const owner = readOwner(userDataFolder);
    const sharers = shared ? accountIds() : [];
    for (const accountId of sharers) {
      const own = accountMasterKeyPath(userDataFolder, accountId);
      if (accountId !== owner && !existsSync(own)) writeKeyFile(own, readFileSync(rootKeyPath));
    }
    record.begin(sharers, shared);
  }

  /** The account's key if it has one here that opens. */
  const present = (accountId: string) => (isHere(pathOf(accountId)) ? keyAt(pathOf(accountId)) : null);

  /** The same, made when the account needs its first one. Throws when there is one that does not open. */
  function keyOf(accountId: string): Buffer {
    const path = pathOf(accountId);
    const key = present(accountId) ?? readOrMakeMasterKey(path, secureStorage);
    if (!existsSync(path)) storeMasterKey(path, key, secureStorage);
    read.set(path, key);
    return key;
  }

  /** Earlier versions kept a key only when it was replaced by the program itself. */
  function keepPresentKeys() {
    try {
      for (const path of keyPaths()) keepMasterKey(path);
    } catch (error) {
      console.warn('tavlo: a master key has no second copy yet', error);
    }
  }

  return {
    /** Makes ready the key of an account, or without one that of the user-data folder. */
    open(accountId = '') {
      requireSecureStorage(secureStorage);
      read.clear();
      keepPreviousMasterKeys(rootKeyPath);
      endSharing();
      keyOf(accountId);
      keepPresentKeys();
      isOpen = true;
    },
    isOpen: () => isOpen,
    /** Whether something can be encrypted for the account. */
    isUsable: (accountId: string) => isOpen && (present(accountId) !== null || !existsSync(pathOf(accountId))),
    present,
    keyOf,

    /** Everything that may open a key on this computer. Nearly always it is the account's present one, which is first. */
    *allFor(accountId: string): Generator<Buffer> {
      const own = present(accountId);
      if (own) yield own;
      const paths = keyPaths();
      yield* [...paths, ...paths.flatMap(formerMasterKeyPaths)].flatMap((path) => keyAt(path) ?? []);
      yield* brought.values();
    },

    /** Puts a key in the place of the present one, which still opens what it has wrapped. */
    adopt(key: Buffer, accountId = '') {
      if (key.length !== KEY_SIZE) throw new EncryptionError('INVALID_MEK', 'Invalid master key');
      if (present(accountId)) keyOf(accountId); // one whose file was deleted has to be kept as well
      const path = pathOf(accountId);
      if (existsSync(path) && !keyAt(path)?.equals(key)) keepMasterKey(path);
      storeMasterKey(path, key, secureStorage);
      read.set(path, key);
      isOpen = true;
    },

    /** The keys that the account's present one has replaced. */
    formerOf(accountId: string): Buffer[] {
      const keys = formerMasterKeyPaths(pathOf(accountId)).flatMap((path) => keyAt(path) ?? []);
      return keys.filter((key) => !present(accountId)?.equals(key));
    },
    /** Takes in a replaced key that came with a library. */
    addBrought: (key: Buffer) => void brought.set(fingerprintOf(key), key),
  };
}
