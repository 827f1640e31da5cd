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
  libraryKeyNames,
  libraryKeysVersion,
  libraryMasterKeyName,
  libraryMasterKeyNames,
  loadOwnerWrappedDek,
  masterKeyPath,
  nonceOf,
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
type WritingKey = { dek: Buffer; ownerId: string; itemId: string; isNew: boolean; library: string };

/**
 * How many recordings and meetings of an account don't open. `keyless` ones came without their keys. The keys of the
 * others were encrypted with a master key that neither this computer nor the account service has.
 */
export type ClosedRecordings = { keyless: number; underOtherKey: number };

/** Manages the data keys of all files that the master keys of this computer open. */
export function createKeyRing({ secureStorage, userDataFolder, libraryFolder }: KeyPlaces, record: RecoveryRecord) {
  const masterKeys = createMasterKeys({ secureStorage, userDataFolder, record });
  const linked = createLinkedLibraries(join(userDataFolder, 'linked-libraries.json'));

  /** Decrypts a stored data key, with whichever master key of this computer opens it. */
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

  /** Returns the key from the first copy that opens. */
  function openFirst(copies: string[], accountId: string): Buffer | null {
    for (const copy of copies) {
      const key = openOrNull(copy, accountId);
      if (key) return key;
    }
    return null;
  }

  /** The library whose master keys were read last, and the version of its keys at that time. */
  let lastRead = '';

  /**
   * Finds the key by the nonce in the file itself, whatever the file is called by now and wherever its library is. The
   * copies on this computer also serve a library that was moved without its keys.
   */
  function dekByNonce(nonce: string, library: string, accountId: string): Buffer | null {
    if (!nonce) return null;
    const here = orNull(() => load(nonce));
    const copies = readLibraryKeys(library, nonce);
    const dek = openOrNull(here, accountId) ?? openFirst(copies, accountId);
    if (dek || copies.length === 0) return dek;
    // There are copies, but none opens. The user may have copied the keys of another computer into the library,
    // including the master key that opens them.
    const version = `${library} ${libraryKeysVersion(library)}`;
    if (version === lastRead) return null;
    readLibraryMasterKeys(library, accountId);
    lastRead = version;
    return openFirst(copies, accountId);
  }

  /** Reads the replaced master keys in a library. From then on, they open data keys too. */
  function readLibraryMasterKeys(library: string, accountId: string) {
    for (const name of libraryMasterKeyNames(library)) {
      const key = openFirst(readLibraryKeys(library, name), accountId);
      if (key?.length === KEY_SIZE) masterKeys.addFromLibrary(key);
    }
  }

  /** Returns the key of a file. Throws if there is none, or none that opens. */
  function dekOf(path: string, accountId: string): Buffer {
    const itemId = itemIdFromPath(path);
    settleInterruptedWrite(path, itemId);
    const dek = dekByNonce(nonceOf(path), findContainingLibrary(path, libraryFolder()), accountId);
    return dek ?? openForContent(path, load(itemId), accountId);
  }

  /**
   * Returns the key for encrypting new content of a file: the key that the file has, or else a new one, which is stored
   * first. The caller has to call `place` or `giveUp` afterwards.
   */
  function getOrCreateDek(path: string, ownerId: string): WritingKey {
    if (!masterKeys.isOpen()) throw notInitialized();
    const itemId = itemIdFromPath(path);
    const writing = { ownerId, itemId, library: findContainingLibrary(path, libraryFolder()) };
    const dek = orNull(() => dekOf(path, ownerId));
    if (dek) {
      const masterKey = masterKeys.getOrCreateKey(ownerId);
      const storedForPath = orNull(() => load(itemId));
      // If the user has moved the file, its key isn't stored for this path yet.
      if (!containsKey(storedForPath, dek, masterKey)) store(itemId, wrapUnder(masterKey, dek));
      return { ...writing, dek, isNew: false };
    }
    // The file has no key yet, or none that opens it. Keep an old key beside the new one: if the keyring is only locked
    // for a moment, the stored content still needs it.
    const key = { ...writing, dek: generateDek(), isNew: true };
    const wrapped = wrapUnder(masterKeys.getOrCreateKey(ownerId), key.dek);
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
  function keepHere(nonce: string, wrapped: string) {
    try {
      store(nonce, wrapped);
    } catch (error) {
      console.warn('tavlo: a copy of a key could not be written', error);
    }
  }

  /** Deletes the copies of a key that are named by the nonce. A plain file has no nonce, and no such copies. */
  function dropCopies(library: string, nonce: string) {
    dropLibraryKey(library, nonce);
    if (nonce) dropDek(userDataFolder, nonce);
  }

  /**
   * Calls `replaceFile` to put the new content in place, and updates all copies of the key. `header` is the beginning of
   * the new content.
   */
  function place(path: string, { ownerId, dek, itemId, library }: WritingKey, header: Buffer, replaceFile: () => void) {
    const nonce = parseHeader(header).iv.toString('hex');
    const formerNonce = nonceOf(path);
    // Encrypt the key only now: while a large file was being encrypted, its account may have got another master key.
    const wrapped = wrapUnder(masterKeys.getOrCreateKey(ownerId), dek);
    copyKeyToLibrary(library, nonce, wrapped);
    keepHere(nonce, wrapped);
    try {
      replaceFile();
    } catch (error) {
      dropCopies(library, nonce);
      throw error;
    }
    // From here on nothing may throw, or the caller would restore the key of content that is gone.
    dropCopies(library, formerNonce);
    try {
      rmSync(formerDekPath(userDataFolder, itemId), { force: true });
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
   * Updates the copies of each data key, so that all are encrypted with the current master key of the file's account.
   * Files from another computer get the key that came with their library, and the library gets the keys that it lacks.
   * Handles one file per turn of the event loop, which also has to receive live media. Returns how many recordings of
   * the account don't open, or null if nothing has changed since the last time.
   */
  async function relinkLibraryKeys(folders: string[], accountId = ''): Promise<ClosedRecordings | null> {
    const library = libraryFolder();
    unhideLibraryKeys(library);
    exchangeMasterKeys(library, accountId);
    const masterKeysHere = [...new Set([...masterKeys.allFor(accountId)].map(fingerprintOf))].join(' ');
    if (linked.isLinked(library, masterKeysHere, libraryKeyNames(library).length)) return null;
    const closed = new Map<string, keyof ClosedRecordings>();
    for (const folder of folders) {
      for await (const path of filesBelow(folder)) {
        const reason = relink(path, library, accountId);
        if (reason) closed.set(recordingOf(library, path), reason);
      }
    }
    closed.delete(''); // files that only accompany a recording don't count
    if (existsSync(library)) await linked.note(library, masterKeysHere, libraryKeyNames(library).length);
    const count = (reason: keyof ClosedRecordings) => [...closed.values()].filter((one) => one === reason).length;
    return { keyless: count('keyless'), underOtherKey: count('underOtherKey') };
  }

  /**
   * Reads the replaced master keys in the library, and adds those of this computer. They still open older copies of the
   * library, here and on the next computer.
   */
  function exchangeMasterKeys(library: string, accountId: string) {
    readLibraryMasterKeys(library, accountId);
    const current = masterKeys.currentKey(accountId);
    if (!current) return;
    for (const former of masterKeys.formerOf(accountId)) {
      const name = libraryMasterKeyName(former);
      if (!readLibraryKeys(library, name).some((copy) => containsKey(copy, former, current))) {
        copyKeyToLibrary(library, name, wrapUnder(current, former));
      }
    }
  }

  /** Updates the keys of one file. If it belongs to the account and doesn't open, returns why. */
  function relink(path: string, library: string, accountId: string): keyof ClosedRecordings | null {
    const header = encryptedHeader(path);
    if (!header) return null;
    const { ownerId } = header;
    const nonce = header.iv.toString('hex');
    const itemId = itemIdFromPath(path);
    settleInterruptedWrite(path, itemId);
    // These are the stored copies of the key, each still encrypted. The one for the path may be that of an earlier file.
    const forPath = orNull(() => load(itemId));
    const forNonce = orNull(() => load(nonce));
    const inLibrary = readLibraryKeys(library, nonce);

    const openingCopy = inLibrary.find((copy) => openOrNull(copy, ownerId)) ?? null;
    const dekByPath = () => (forPath ? orNull(() => openForContent(path, forPath, ownerId)) : null);
    const dek = openOrNull(openingCopy, ownerId) ?? openOrNull(forNonce, ownerId) ?? dekByPath();
    if (!dek) {
      if (!matchesAccountId(ownerId, accountId)) return null;
      return inLibrary.length > 0 ? 'underOtherKey' : 'keyless';
    }
    const masterKey = masterKeys.currentKey(ownerId);
    if (!masterKey) {
      // Without the owner's master key, the copy from the library can only be stored as it is.
      if (openingCopy && !openOrNull(forPath, ownerId)?.equals(dek)) store(itemId, openingCopy);
      return null;
    }
    const wrapped = () => wrapUnder(masterKey, dek);
    if (!containsKey(forPath, dek, masterKey)) store(itemId, wrapped());
    if (!containsKey(forNonce, dek, masterKey)) keepHere(nonce, wrapped());
    if (!inLibrary.some((copy) => containsKey(copy, dek, masterKey))) copyKeyToLibrary(library, nonce, wrapped());
    return null;
  }

  return {
    open: masterKeys.open,
    isOpen: masterKeys.isOpen,
    isUsable: masterKeys.isUsable,
    getOrCreateMasterKey: masterKeys.getOrCreateKey,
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

/** Whether a stored text is this key, encrypted with this master key. */
function containsKey(wrapped: string | null, key: Buffer, masterKey: Buffer): boolean {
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
