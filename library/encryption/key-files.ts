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
import { EncryptionError, reasonOf } from './encryption-error';

/**
 * Where keys lie, and what moves and is renewed together.
 *
 * Every encrypted file has a data key of its own, which is kept wrapped under the master key of the file's account.
 *
 *     user data/mek.bin                     master key of the account that owns the library root
 *     user data/accounts/<id>/mek.bin       master key of any other account
 *     …/mek.bin.former-<hash>               each master key that was ever there, the present one included
 *     user data/deks/<hash of path>.bin     data key of the file at that path
 *     user data/deks/<hash of path>.bin.old the one before, while the file's content is being replaced
 *     user data/deks/<nonce>.bin            the same data key again, named by the nonce in the header of its file
 *     library/keys/<nonce>                  and once more, for the next computer
 *     library/keys/master-<hash>            a replaced master key, wrapped under the present one of its account
 *
 * What lies in the user-data folder is encrypted by this computer's keyring besides, and any master key of this
 * computer may open it. What lies in the library goes where the library goes, and opens with the key of its own account
 * alone: on a new computer the account service gives that one back (`recovery-record.ts` notes what it was given).
 *
 * Content finds its key by the nonce, wherever the file lies and whatever it is called; the key of the path is what
 * earlier versions know. A file that is rewritten, and an account that gets another master key, change all copies
 * (`key-ring.ts`), and one that moves to another account takes them along (`relocateKeys`). Master keys are never removed: a backup of the library may
 * still need one.
 */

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

// --- Master keys ----------------------------------------------------------------------------------------------------

const MASTER_KEY = 'mek.bin';

export function masterKeyPath(userDataFolder: string): string {
  return join(userDataFolder, MASTER_KEY);
}

/** Empty for an id that no account can have. */
export function accountMasterKeyPath(userDataFolder: string, accountId: string): string {
  const home = accountDirectory(userDataFolder, accountId);
  return home && join(home, MASTER_KEY);
}

/** Tells keys apart without giving them away. */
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

/** Reads the master key, or makes it at the first start. One that is there but cannot be read is never replaced. */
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
    console.warn('Could not decrypt mek.bin; leaving the file in place.', reasonOf(error));
    throw new EncryptionError('MEK_DECRYPT_FAILED', `Failed to decrypt master key: ${reasonOf(error)}`, error);
  }
}

export function storeMasterKey(path: string, key: Buffer, secureStorage: SecureStorage): void {
  try {
    const stored = secureStorage.encrypt(key.toString('hex'));
    writeKeyFile(formerPath(path, stored), stored);
    writeKeyFile(path, stored);
  } catch (error) {
    throw new EncryptionError('MEK_STORE_FAILED', `Failed to store master key: ${reasonOf(error)}`, error);
  }
}

const formerPath = (path: string, stored: Buffer) =>
  `${path}.former-${createHash('sha256').update(stored).digest('hex').slice(0, 16)}`;

/**
 * Copies a master key beside itself, under a name that no other has: it outlasts whatever takes the place of the file,
 * such as that of the old computer whose folder the user copies over this one.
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

export const formerMasterKeyPaths = (path: string) => filesBeside(path, /^\.former-[0-9a-f]+$/);

/** Earlier versions kept a replaced key as `previous`, and only for a while. */
export function keepPreviousMasterKeys(path: string): void {
  for (const previous of filesBeside(path, /^\.previous(-\d+)?$/)) {
    renameSync(previous, formerPath(path, readFileSync(previous)));
  }
}

// --- Data keys of this computer -------------------------------------------------------------------------------------

/** A file's key is found by its exact absolute path: one that moves takes its key along through `relocateKeys`. */
export function itemIdFromPath(path: string): string {
  return createHash('sha256').update(resolve(path)).digest('hex').slice(0, 32);
}

function dekFolder(userDataFolder: string): string {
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

export function dropDek(userDataFolder: string, itemId: string): void {
  try {
    rmSync(ownerWrappedDekPath(userDataFolder, itemId), { force: true });
  } catch (error) {
    console.warn('tavlo: the copy of an old key could not be removed', error);
  }
}

/** Moves the key of a file that moves; false when there is none. Throws when it is there but stays. */
function relocateDek(userDataFolder: string, oldPath: string, newPath: string): boolean {
  if (!userDataFolder || !oldPath || !newPath || resolve(oldPath) === resolve(newPath)) return false;
  const [from, to] = [itemIdFromPath(oldPath), itemIdFromPath(newPath)];
  if (!existsSync(ownerWrappedDekPath(userDataFolder, from))) return false;
  // After a crash the content may still need the one before.
  const former = formerDekPath(userDataFolder, from);
  if (existsSync(former)) renameSync(former, formerDekPath(userDataFolder, to));
  renameSync(ownerWrappedDekPath(userDataFolder, from), ownerWrappedDekPath(userDataFolder, to));
  return true;
}

// --- Keys that travel with a library --------------------------------------------------------------------------------

/**
 * In a library. The first one is seen, so that whoever copies all that they see takes it along; earlier versions had the
 * hidden one.
 */
const TRAVELLING_KEYS = ['keys', '.tavlo-keys'];

const travellingKeys = (libraryFolder: string) =>
  libraryFolder ? TRAVELLING_KEYS.map((name) => join(libraryFolder, name)) : [];

/** Where keys of files lie: those of this computer, and the copies in a library. */
export const keyFolders = (libraryFolder: string, userDataFolder: string) => [
  ...travellingKeys(libraryFolder),
  dekFolder(userDataFolder),
];

/** Brings out the keys that an earlier version has hidden. What cannot be moved, or has a namesake, is read where it is. */
export function showLibraryKeys(libraryFolder: string): void {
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

/** The name of a file's key copy, or empty text when the file is not encrypted. */
export function libraryKeyName(path: string): string {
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

/** These copies are a second line of defence: without one a file still opens on this computer. */
export function keepLibraryKey(libraryFolder: string, name: string, wrappedKey: string): boolean {
  const [folder] = travellingKeys(libraryFolder);
  if (!folder) return false;
  try {
    // Only in a library that is there: made in an empty mount point, they would hide when the drive is back.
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

/** Under which name a library keeps a master key that was replaced. */
export const libraryMasterKeyName = (key: Buffer) => `master-${fingerprintOf(key)}`;

export const libraryKeyNames = (libraryFolder: string): string[] => [
  ...new Set(travellingKeys(libraryFolder).flatMap(namesIn)),
];

/** Another one whenever a key has come into the library, or has gone. */
export const libraryKeysVersion = (libraryFolder: string): string =>
  travellingKeys(libraryFolder)
    .map((folder) => statOf(folder)?.mtimeMs)
    .join(' ');

export function libraryMasterKeyNames(libraryFolder: string): string[] {
  return libraryKeyNames(libraryFolder).filter((name) => /^master-[0-9a-f]+$/.test(name));
}

/** In whose library a file lies: all accounts of a computer have theirs below one root. */
function libraryFolderOf(libraryRoot: string, path: string): string {
  const [first = '', second = ''] = relative(libraryRoot, path).split(sep);
  if (first === 'signed-out') return join(libraryRoot, first);
  return first === 'accounts' && second ? join(libraryRoot, first, second) : libraryRoot;
}

/** The same as seen from one of these libraries; that one itself for what lies in none of them. */
export function libraryAround(path: string, seenFrom: string): string {
  const around = dirname(seenFrom);
  const root = basename(around) === 'accounts' ? dirname(around) : seenFrom;
  return liesBelow(root, path) ? libraryFolderOf(root, path) : seenFrom;
}

/**
 * For a file that is about to move to another account's library: its data key on this computer and the copy in its
 * library go ahead. False when it has neither.
 */
export function relocateKeys(userDataFolder: string, libraryRoot: string, oldPath: string, newPath: string): boolean {
  const name = libraryKeyName(existsSync(oldPath) ? oldPath : newPath);
  const copiesOf = (path: string) => libraryKeyPaths(libraryFolderOf(libraryRoot, path), name);
  const targets = copiesOf(newPath);
  // The copies first: on a new computer they are the only keys there are, and the file stays where they cannot be moved.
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
