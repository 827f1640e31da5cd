import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { matchesAccountId } from '../../account/account-home';
import { readAhead } from '../../core/read-ahead';
import type { SecureStorage } from '../../platform';
import { deserializeWrappedDek, generateDek, KEY_SIZE, serializeWrappedDek, unwrapDek, wrapDek } from './data-keys';
import { hasMagic, parseHeader, readHeaderBytes, readPlaintextBuffer } from './encrypted-container';
import { isOwnLibraryEntry } from './encrypted-owner';
import { notInitialized } from './encryption-error';
import {
  copyKeyToLibrary,
  dropDek,
  dropLibraryKey,
  findContainingLibrary,
  fingerprintOf,
  formerDekPath,
  itemIdFromPath,
  libraryKeyName,
  libraryKeyNames,
  libraryKeysVersion,
  libraryMasterKeyName,
  libraryMasterKeyNames,
  loadOwnerWrappedDek,
  masterKeyPath,
  ownerWrappedDekPath,
  readLibraryKeys,
  requireSecureStorage,
  storeOwnerWrappedDek,
  unhideLibraryKeys,
  writeKeyFile,
} from './key-files';
import { createLinkedLibraries } from './linked-libraries';
import { createMasterKeys } from './master-keys';
import type { RecoveryRecord } from './recovery-record';

export type KeyPlaces = {
  secureStorage: SecureStorage;
  userDataFolder: string;
  /** The library folder of the account in use, which keeps copies of the keys. Empty if there is none. */
  libraryFolder: () => string;
};

/** The key of a file that is about to be written, and what is needed to finish or undo that. */
type WritingKey = { dek: Buffer; ownerId: string; itemId: string; isNew: boolean; libraryFolder: string };

/**
 * How many recordings and meetings of an account don't open. `keyless` ones came without their keys. The keys of the
 * others were encrypted with a master key that neither this computer nor the account service has.
 */
export type ClosedRecordings = { keyless: number; underOtherKey: number };

/** Manages the data keys of all files that the master keys of this computer open. */
export function createKeyRing({ secureStorage, userDataFolder, libraryFolder }: KeyPlaces, record: RecoveryRecord) {
  const masterKeys = createMasterKeys({ secureStorage, userDataFolder, record });
  const linked = createLinkedLibraries(join(userDataFolder, 'linked-libraries.json'));

  function openWrapped(wrapped: string, accountId: string): Buffer {
    const parts = deserializeWrappedDek(wrapped);
    let failure: unknown = notInitialized();
    for (const key of masterKeys.allFor(accountId)) {
      try {
        return unwrapDek(parts, key);
      } catch (error) {
        failure = error;
      }
    }
    throw failure;
  }

  /**
   * Opens the key that is stored for a path, and checks that it fits the content: it may be the key of an earlier file
   * there.
   */
  function openForContent(path: string, wrapped: string, accountId: string): Buffer {
    const dek = openWrapped(wrapped, accountId);
    readPlaintextBuffer(path, dek, 0, 0);
    return dek;
  }

  const wrapUnder = (masterKey: Buffer, key: Buffer) => serializeWrappedDek(wrapDek(key, masterKey));
  const store = (itemId: string, wrapped: string) =>
    storeOwnerWrappedDek(userDataFolder, itemId, wrapped, secureStorage);
  const load = (itemId: string) => loadOwnerWrappedDek(userDataFolder, itemId, secureStorage);

  /** After a crash during a rewrite, one path has two keys. Keeps the one that opens the content. */
  function settleInterruptedWrite(path: string, itemId: string) {
    const former = formerDekPath(userDataFolder, itemId);
    if (!existsSync(former)) return;
    const current = ownerWrappedDekPath(userDataFolder, itemId);
    const fits = (keyFile: string) =>
      orNull(() => openForContent(path, secureStorage.decrypt(readFileSync(keyFile)), '')) !== null;
    if (fits(current)) rmSync(former, { force: true });
    else if (fits(former)) renameSync(former, current);
  }

  const openOrNull = (wrapped: string | null, accountId: string) =>
    wrapped ? orNull(() => openWrapped(wrapped, accountId)) : null;

  const openFirst = (copies: string[], accountId: string) =>
    openOrNull(copies.find((copy) => openOrNull(copy, accountId)) ?? null, accountId);

  /**
   * Finds the key by the nonce in the file itself, whatever the file is called by now and wherever its library is. The
   * copies on this computer also serve a library that was moved without its keys.
   */
  function dekByContent(name: string, library: string, accountId: string): Buffer | null {
    if (!name) return null;
    const here = orNull(() => load(name));
    const copies = readLibraryKeys(library, name);
    const dek = openOrNull(here, accountId) ?? openFirst(copies, accountId);
    const version = `${library} ${libraryKeysVersion(library)}`;
    if (dek || copies.length === 0 || version === takenIn) return dek;
    // The user may have copied the keys of another computer into the library, including the master key that opens the
    // copies.
    takeInMasterKeys(library, accountId);
    takenIn = version;
    return openFirst(copies, accountId);
  }

  /** The state of the library's keys when its master keys were last read. */
  let takenIn = '';

  function takeInMasterKeys(library: string, accountId: string) {
    for (const name of libraryMasterKeyNames(library)) {
      const key = openFirst(readLibraryKeys(library, name), accountId);
      if (key?.length === KEY_SIZE) masterKeys.addBrought(key);
    }
  }

  function dekOf(path: string, accountId: string): Buffer {
    const itemId = itemIdFromPath(path);
    settleInterruptedWrite(path, itemId);
    const dek = dekByContent(libraryKeyName(path), findContainingLibrary(path, libraryFolder()), accountId);
    return dek ?? openForContent(path, load(itemId), accountId);
  }

  /**
   * Returns the key for new content of a file: the one that the path has, or a new one, which is on the disk already.
   * The caller has to call `place` or `giveUp` afterwards.
   */
  function getOrCreateDek(path: string, ownerId: string): WritingKey {
    if (!masterKeys.isOpen()) throw notInitialized();
    const itemId = itemIdFromPath(path);
    const writing = { ownerId, itemId, libraryFolder: findContainingLibrary(path, libraryFolder()) };
    const dek = orNull(() => dekOf(path, ownerId));
    if (dek) {
      const masterKey = masterKeys.keyOf(ownerId);
      const ofPath = orNull(() => load(itemId));
      // If the user has moved the file, its key isn't stored for this path yet.
      if (!holds(ofPath, dek, masterKey)) store(itemId, wrapUnder(masterKey, dek));
      return { ...writing, dek, isNew: false };
    }
    // There is no key yet, or none that opens. An old one is kept: if the keyring is only locked for a moment, the
    // stored content still needs it.
    const key = { ...writing, dek: generateDek(), isNew: true };
    const wrapped = wrapUnder(masterKeys.keyOf(ownerId), key.dek);
    const [current, former] = [ownerWrappedDekPath(userDataFolder, itemId), formerDekPath(userDataFolder, itemId)];
    if (existsSync(current) && !existsSync(former)) renameSync(current, former);
    try {
      store(itemId, wrapped);
    } catch (error) {
      giveUp(key);
      throw error;
    }
    return key;
  }

  /**
   * Stores a copy of a key on this computer, named by the nonce. Only logs failures, because it is a reserve, like the
   * copy in the library.
   */
  function keepHere(name: string, wrapped: string) {
    try {
      store(name, wrapped);
    } catch (error) {
      console.warn('tavlo: a copy of a key could not be written', error);
    }
  }

  function dropCopies(library: string, name: string) {
    dropLibraryKey(library, name);
    if (name) dropDek(userDataFolder, name);
  }

  /**
   * Calls `put` to replace the file by `ciphertext`, which begins with the header, and updates all copies of the key.
   */
  function place(path: string, { ownerId, dek, ...key }: WritingKey, ciphertext: Buffer, put: () => void) {
    const copy = parseHeader(ciphertext).iv.toString('hex');
    const formerCopy = libraryKeyName(path);
    // Encrypt the key only now: while a large file was being encrypted, its account may have got another master key.
    const wrapped = wrapUnder(masterKeys.keyOf(ownerId), dek);
    copyKeyToLibrary(key.libraryFolder, copy, wrapped);
    keepHere(copy, wrapped);
    try {
      put();
    } catch (error) {
      dropCopies(key.libraryFolder, copy);
      throw error;
    }
    // From here on nothing may throw, or the caller would restore the key of content that is gone.
    dropCopies(key.libraryFolder, formerCopy);
    try {
      rmSync(formerDekPath(userDataFolder, key.itemId), { force: true });
    } catch (error) {
      console.warn('tavlo: a replaced key could not be removed', error);
    }
  }

  /** Undoes `getOrCreateDek` if the content wasn't written: the file needs its previous key again. */
  function giveUp({ itemId, isNew }: WritingKey) {
    const former = formerDekPath(userDataFolder, itemId);
    if (isNew && existsSync(former)) renameSync(former, ownerWrappedDekPath(userDataFolder, itemId));
  }

  // --- Moved libraries and other master keys ------------------------------------------------------------------------

  /**
   * Updates the copies of each data key, so that all are encrypted with the present master key of the file's account.
   * Files from another computer get the key that came with their library, and the library gets the keys that it lacks.
   * Handles one file per turn of the event loop, which also has to receive live media. Returns how many recordings of
   * the account don't open, or null if nothing has changed since the last time.
   */
  async function relinkLibraryKeys(folders: string[], accountId = ''): Promise<ClosedRecordings | null> {
    const library = libraryFolder();
    unhideLibraryKeys(library);
    exchangeMasterKeys(library, accountId);
    const keys = [...new Set([...masterKeys.allFor(accountId)].map(fingerprintOf))].join(' ');
    if (linked.isLinked(library, keys, libraryKeyNames(library).length)) return null;
    const closed = new Map<string, keyof ClosedRecordings>();
    for (const folder of folders) {
      for await (const path of filesBelow(folder)) {
        const lack = relink(path, library, accountId);
        if (lack) closed.set(recordingOf(library, path), lack);
      }
    }
    closed.delete('');
    if (existsSync(library)) await linked.note(library, keys, libraryKeyNames(library).length);
    const count = (lack: keyof ClosedRecordings) => [...closed.values()].filter((one) => one === lack).length;
    return { keyless: count('keyless'), underOtherKey: count('underOtherKey') };
  }

  /**
   * Reads the replaced master keys in the library, and adds those of this computer. They still open older copies of the
   * library, here and on the next computer.
   */
  function exchangeMasterKeys(library: string, accountId: string) {
    takeInMasterKeys(library, accountId);
    const present = masterKeys.present(accountId);
    if (!present) return;
    for (const former of masterKeys.formerOf(accountId)) {
      const name = libraryMasterKeyName(former);
      if (!readLibraryKeys(library, name).some((copy) => holds(copy, former, present))) {
        copyKeyToLibrary(library, name, wrapUnder(present, former));
      }
    }
  }

  /** Updates the keys of one file. If it belongs to the account and doesn't open, returns why. */
  function relink(path: string, library: string, accountId: string): keyof ClosedRecordings | null {
    const header = encryptedHeader(path);
    if (!header) return null;
    const { ownerId } = header;
    const name = header.iv.toString('hex');
    const itemId = itemIdFromPath(path);
    settleInterruptedWrite(path, itemId);
    const ofPath = orNull(() => load(itemId));
    const here = orNull(() => load(name));
    const copies = readLibraryKeys(library, name);
    const copy = copies.find((one) => openOrNull(one, ownerId)) ?? null;
    const byPath = () => (ofPath ? orNull(() => openForContent(path, ofPath, ownerId)) : null);
    const dek = openOrNull(copy, ownerId) ?? openOrNull(here, ownerId) ?? byPath();
    if (!dek) {
      if (!matchesAccountId(ownerId, accountId)) return null;
      return copies.length > 0 ? 'underOtherKey' : 'keyless';
    }
    const present = masterKeys.present(ownerId);
    if (!present) {
      if (copy && !openOrNull(ofPath, ownerId)?.equals(dek)) store(itemId, copy);
      return null;
    }
    if (!holds(ofPath, dek, present)) store(itemId, wrapUnder(present, dek));
    if (!holds(here, dek, present)) keepHere(name, wrapUnder(present, dek));
    if (!copies.some((one) => holds(one, dek, present))) copyKeyToLibrary(library, name, wrapUnder(present, dek));
    return null;
  }

  return {
    open: masterKeys.open,
    isOpen: masterKeys.isOpen,
    isUsable: masterKeys.isUsable,
    masterKey: masterKeys.keyOf,
    formerMasterKeys: masterKeys.formerOf,
    adoptMasterKey(key: Buffer, accountId?: string) {
      masterKeys.adopt(key, accountId);
      linked.forgetAll();
    },
    /** Throws if a new master key couldn't be stored here. */
    checkKeysCanBeKept() {
      requireSecureStorage(secureStorage);
      const probe = `${masterKeyPath(userDataFolder)}.check`;
      writeKeyFile(probe, '');
      rmSync(probe, { force: true });
    },
    relinkLibraryKeys,
    dekOf,
    getOrCreateDek,
    place,
    giveUp,
  };
}

function orNull<Value>(attempt: () => Value): Value | null {
  try {
    return attempt();
  } catch {
    return null;
  }
}

/** Returns null for a plain file. Most are plain, and throwing an error for each would take longer than reading it. */
function encryptedHeader(path: string) {
  return orNull(() => {
    const header = readHeaderBytes(path);
    return hasMagic(header) ? parseHeader(header) : null;
  });
}

/**
 * Returns the recording or meeting that a library file belongs to, or an empty string if the file only accompanies one.
 */
function recordingOf(library: string, path: string): string {
  const [folder = '', name = ''] = relative(library, path).split(sep);
  return ['thumbs', 'voice', 'exports', 'shares', '..'].includes(folder) ? '' : join(folder, name);
}

function holds(wrapped: string | null, key: Buffer, masterKey: Buffer): boolean {
  return wrapped !== null && orNull(() => unwrapDek(deserializeWrappedDek(wrapped), masterKey))?.equals(key) === true;
}

/**
 * Yields every file below a library folder, one per turn of the event loop, with its beginning read in advance. Doesn't
 * follow links.
 */
async function* filesBelow(folder: string): AsyncGenerator<string> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    // A file that is still being encrypted gets its key together with its final name.
    if (!isOwnLibraryEntry(entry.name) || entry.name.endsWith('.tmp')) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* filesBelow(path);
    else if (entry.isFile()) {
      await readAhead(path);
      yield path;
    }
  }
}
