import { createHash, randomBytes } from 'node:crypto';
import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
} from 'node:fs';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { accountDirectory } from '../../account/account-home';
import { encryptionReady } from '../../account/secret-file';
import { writeStateFileSync } from '../../core/state-file';
import type { SecureStorage } from '../../platform';
import { liesBelow, namesIn, statOf } from '../folders';
import { KEY_SIZE } from './data-keys';
import { parseHeader, readHeaderBytes } from './encrypted-container';
import { EncryptionError, errorMessageOf } from './encryption-error';

/**
 * Where keys are stored, and which copies change together.
 *
 * Every encrypted file has its own data key, which is stored encrypted with the master key of the file's account. In the
 * code, a data key is a DEK and a master key a MEK. A "wrapped" key is one that is encrypted with another key.
 *
 *     user data/mek.bin                     master key of the account that owns the library root
 *     user data/accounts/<id>/mek.bin       master key of any other account
 *     …/mek.bin.former-<hash>               every master key that was ever there, including the current one
 *     user data/deks/<hash of path>.bin     data key of the file at that path
 *     user data/deks/<hash of path>.bin.old the previous one, while the file's content is being replaced
 *     user data/deks/<nonce>.bin            copy of the same data key, named by the nonce in the header of its file
 *     library/keys/<nonce>                  another copy, for the next computer
 *     library/keys/master-<hash>            a replaced master key, encrypted with the current one of its account
 *
 * Keys in the user-data folder are also encrypted by this computer's keyring. Keys in the library aren't, because they
 * move with it to other computers. A new computer gets the master key from the account service (`recovery-record.ts`
 * notes what the service has).
 *
 * A file finds its key by the nonce in its header, wherever it is and whatever its name. Earlier versions only find the
 * key by the path. If a file is rewritten or an account gets another master key, all copies change (`key-ring.ts`). If
 * a file moves to another account, they move too (`relocateKeys`). Master keys are never removed: a backup of the
 * library may still need one.
 */

/**
 * Writes a key and waits until it is on the disk, including its name. The file that needs the key may be on another
 * disk, and be written a moment later.
 */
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

// --- Master keys ----------------------------------------------------------------------------------------------------

const MASTER_KEY = 'mek.bin';

export function masterKeyPath(userDataFolder: string): string {
  return join(userDataFolder, MASTER_KEY);
}

/** Returns an empty string for an id that no account can have. */
export function accountMasterKeyPath(userDataFolder: string, accountId: string): string {
  const home = accountDirectory(userDataFolder, accountId);
  return home && join(home, MASTER_KEY);
}

/** Identifies a key without revealing it. */
export function fingerprintOf(key: Buffer): string {
  return createHash('sha256').update(key).digest('hex').slice(0, 16);
}

export function requireSecureStorage(secureStorage: SecureStorage | null | undefined): void {
  if (typeof secureStorage?.available !== 'function') {
    throw new EncryptionError('NO_SAFE_STORAGE', 'Secure storage is missing.');
  }
  if (!encryptionReady(secureStorage)) {
    throw new EncryptionError(
      'KEYCHAIN_UNAVAILABLE',
      'OS keychain encryption is not available. On Linux, it needs libsecret and a default keyring that is open.',
    );
  }
}

/** Reads the master key, or creates it at the first start. If there is one that can't be read, it is never replaced. */
export function readOrMakeMasterKey(path: string, secureStorage: SecureStorage): Buffer {
  if (existsSync(path)) return readMasterKey(path, secureStorage);
  const key = randomBytes(KEY_SIZE);
  storeMasterKey(path, key, secureStorage);
  return key;
}

export function readMasterKey(path: string, secureStorage: SecureStorage): Buffer {
  try {
    const key = Buffer.from(secureStorage.decrypt(readFileSync(path)), 'hex');
    if (key.length !== KEY_SIZE) throw new Error('it is not a key');
    return key;
  } catch (error) {
    console.warn('Could not decrypt mek.bin; leaving the file in place.', errorMessageOf(error));
    throw new EncryptionError('MEK_DECRYPT_FAILED', `Failed to decrypt master key: ${errorMessageOf(error)}`, error);
  }
}

export function storeMasterKey(path: string, key: Buffer, secureStorage: SecureStorage): void {
  try {
    const stored = secureStorage.encrypt(key.toString('hex'));
    writeKeyFile(formerPath(path, stored), stored);
    writeKeyFile(path, stored);
  } catch (error) {
    throw new EncryptionError('MEK_STORE_FAILED', `Failed to store master key: ${errorMessageOf(error)}`, error);
  }
}

const formerPath = (path: string, stored: Buffer) =>
  `${path}.former-${createHash('sha256').update(stored).digest('hex').slice(0, 16)}`;

/**
 * Copies a master key beside itself, under a unique name. The copy stays if something replaces the file, for example
 * when the user copies the folder of an old computer over this one.
 */
export function keepMasterKey(path: string): void {
  const stored = readFileSync(path);
  const copy = formerPath(path, stored);
  if (!existsSync(copy)) writeKeyFile(copy, stored);
}

const filesBeside = (path: string, ending: RegExp) =>
  namesIn(dirname(path))
    .map((name) => join(dirname(path), name))
    .filter((other) => other.startsWith(path) && ending.test(other.slice(path.length)));

/** Returns the paths of all master keys that were ever at this path, including the current one. */
export const formerMasterKeyPaths = (path: string) => filesBeside(path, /^\.former-[0-9a-f]+$/);

/**
 * Earlier versions kept a replaced key as `previous`, and only for a while. Renames it, so that it is kept for good.
 */
export function keepPreviousMasterKeys(path: string): void {
  for (const previous of filesBeside(path, /^\.previous(-\d+)?$/)) {
    renameSync(previous, formerPath(path, readFileSync(previous)));
  }
}

// --- Data keys of this computer -------------------------------------------------------------------------------------

/**
 * Returns the name of a file's key, which depends on the exact absolute path. If a file moves, `relocateKeys` has to
 * move its key.
 */
export function itemIdFromPath(path: string): string {
  return createHash('sha256').update(resolve(path)).digest('hex').slice(0, 32);
}

function dekFolder(userDataFolder: string): string {
  return join(userDataFolder, 'deks');
}

export function ownerWrappedDekPath(userDataFolder: string, itemId: string): string {
  return join(dekFolder(userDataFolder), `${itemId}.bin`);
}

/** Where a key is kept that couldn't be opened, until content written with a new key is in place. */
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
    throw new EncryptionError(
      'OWNER_DEK_STORE_FAILED',
      `Failed to store owner wrapped DEK: ${errorMessageOf(error)}`,
      error,
    );
  }
}

export function loadOwnerWrappedDek(userDataFolder: string, itemId: string, secureStorage: SecureStorage): string {
  const path = ownerWrappedDekPath(userDataFolder, itemId);
  if (!existsSync(path)) throw new EncryptionError('OWNER_DEK_NOT_FOUND', 'Owner wrapped DEK not found');
  try {
    return secureStorage.decrypt(readFileSync(path));
  } catch (error) {
    console.warn(`Could not decrypt owner DEK ${itemId}; leaving the file in place.`, errorMessageOf(error));
    throw new EncryptionError(
      'OWNER_DEK_LOAD_FAILED',
      `Failed to load owner wrapped DEK: ${errorMessageOf(error)}`,
      error,
    );
  }
}

export function dropDek(userDataFolder: string, itemId: string): void {
  try {
    rmSync(ownerWrappedDekPath(userDataFolder, itemId), { force: true });
  } catch (error) {
    console.warn('tavlo: the copy of an old key could not be removed', error);
  }
}

/** Moves the key of a file that moves. Returns false if there is none. Throws if it can't be moved. */
function relocateDek(userDataFolder: string, oldPath: string, newPath: string): boolean {
  if (!userDataFolder || !oldPath || !newPath || resolve(oldPath) === resolve(newPath)) return false;
  const [from, to] = [itemIdFromPath(oldPath), itemIdFromPath(newPath)];
  if (!existsSync(ownerWrappedDekPath(userDataFolder, from))) return false;
  // After a crash, the content may still need the previous key.
  const former = formerDekPath(userDataFolder, from);
  if (existsSync(former)) renameSync(former, formerDekPath(userDataFolder, to));
  renameSync(ownerWrappedDekPath(userDataFolder, from), ownerWrappedDekPath(userDataFolder, to));
  return true;
}

// --- Keys that travel with a library --------------------------------------------------------------------------------

/**
 * The key folders in a library. The first one is visible, so that it is copied by users who copy everything they see.
 * The hidden one is from earlier versions.
 */
const TRAVELLING_KEYS = ['keys', '.tavlo-keys'];

const travellingKeys = (libraryFolder: string) =>
  libraryFolder ? TRAVELLING_KEYS.map((name) => join(libraryFolder, name)) : [];

/** The folders with the keys of files: that of this computer, and those in a library. */
export const keyFolders = (libraryFolder: string, userDataFolder: string) => [
  ...travellingKeys(libraryFolder),
  dekFolder(userDataFolder),
];

/**
 * Moves the keys that an earlier version has hidden into the visible folder. Keys that can't be moved, or are in both
 * folders, are read where they are.
 */
export function unhideLibraryKeys(libraryFolder: string): void {
  const [shown = '', hidden = ''] = travellingKeys(libraryFolder);
  if (!existsSync(hidden)) return;
  try {
    if (!existsSync(shown)) {
      renameSync(hidden, shown);
      return;
    }
    const taken = new Set(namesIn(shown));
    const names = namesIn(hidden);
    const moving = names.filter((name) => !taken.has(name));
    for (const name of moving) renameSync(join(hidden, name), join(shown, name));
    if (moving.length === names.length) rmdirSync(hidden);
  } catch (error) {
    console.warn('tavlo: the keys of a library stay hidden', error);
  }
}

/**
 * Returns the nonce in the header of a file, which names the copies of its key. Empty if the file isn't encrypted.
 */
export function nonceOf(path: string): string {
  try {
    return parseHeader(readHeaderBytes(path)).iv.toString('hex');
  } catch {
    return '';
  }
}

const libraryKeyPaths = (libraryFolder: string, name: string) =>
  name ? travellingKeys(libraryFolder).map((folder) => join(folder, name)) : [];

export function readLibraryKeys(libraryFolder: string, name: string): string[] {
  return libraryKeyPaths(libraryFolder, name)
    .filter((path) => existsSync(path))
    .map((path) => readFileSync(path, 'utf8'));
}

/**
 * Copies a key into the library. Only logs failures, because the file still opens on this computer without the copy.
 */
export function copyKeyToLibrary(libraryFolder: string, name: string, wrappedKey: string): boolean {
  const [folder] = travellingKeys(libraryFolder);
  if (!folder) return false;
  try {
    // This fails if the library is away, which is intended: keys in an empty mount point would be hidden once the drive
    // is back.
    if (!existsSync(folder)) mkdirSync(folder, { mode: 0o700 });
    writeStateFileSync(join(folder, name), wrappedKey);
    return true;
  } catch (error) {
    console.warn('tavlo: the library copy of a key could not be written', error);
    return false;
  }
}

export function dropLibraryKey(libraryFolder: string, name: string): void {
  try {
    for (const path of libraryKeyPaths(libraryFolder, name)) rmSync(path, { force: true });
  } catch (error) {
    console.warn('tavlo: the library copy of an old key could not be removed', error);
  }
}

/** The name under which a library keeps a replaced master key. */
export const libraryMasterKeyName = (key: Buffer) => `master-${fingerprintOf(key)}`;

export const libraryKeyNames = (libraryFolder: string): string[] => [
  ...new Set(travellingKeys(libraryFolder).flatMap(namesIn)),
];

/** Changes whenever a key is added to the library or removed from it. */
export const libraryKeysVersion = (libraryFolder: string): string =>
  travellingKeys(libraryFolder)
    .map((folder) => statOf(folder)?.mtimeMs)
    .join(' ');

export function libraryMasterKeyNames(libraryFolder: string): string[] {
  return libraryKeyNames(libraryFolder).filter((name) => /^master-[0-9a-f]+$/.test(name));
}

/** Returns the folder that contains the libraries of all accounts, and the one for when nobody is signed in. */
function libraryRootOf(library: string): string {
  const around = dirname(library);
  if (basename(around) === 'accounts') return dirname(around);
  return basename(library) === 'signed-out' ? around : library;
}

/** Returns the library that contains a file. All accounts of a computer have theirs below one root. */
function libraryFolderOf(libraryRoot: string, path: string): string {
  const [first = '', second = ''] = relative(libraryRoot, path).split(sep);
  if (first === 'signed-out') return join(libraryRoot, first);
  return first === 'accounts' && second ? join(libraryRoot, first, second) : libraryRoot;
}

/**
 * Returns the library that contains a file. `anyLibrary`, the library of any account, shows where the others are. If none
 * of them contains the file, returns `anyLibrary`.
 */
export function findContainingLibrary(path: string, anyLibrary: string): string {
  const root = libraryRootOf(anyLibrary);
  return liesBelow(root, path) ? libraryFolderOf(root, path) : anyLibrary;
}

/**
 * Moves the keys of a file that is about to move to another account's library: its data key on this computer, and the
 * copy in its library. Returns false if it has neither.
 */
export function relocateKeys(userDataFolder: string, libraryRoot: string, oldPath: string, newPath: string): boolean {
  // When keys are moved back because the file couldn't be moved, the file is still at `newPath`.
  const nonce = nonceOf(existsSync(oldPath) ? oldPath : newPath);
  const copiesOf = (path: string) => libraryKeyPaths(libraryFolderOf(libraryRoot, path), nonce);
  const targets = copiesOf(newPath);
  // Move the copies first: on a new computer, they are the only keys. If they can't be moved, the file has to stay too.
  let hasCopy = false;
  for (const [index, from] of copiesOf(oldPath).entries()) {
    const to = targets[index];
    if (!to || from === to || !existsSync(from)) continue;
    mkdirSync(dirname(to), { recursive: true, mode: 0o700 });
    renameSync(from, to);
    hasCopy = true;
  }
  return relocateDek(userDataFolder, oldPath, newPath) || hasCopy;
}
