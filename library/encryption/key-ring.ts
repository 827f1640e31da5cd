import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { SecureStorage } from '../../platform';
import {
  dekFolder,
  deserializeWrappedDek,
  formerDekPath,
  generateDek,
  getMasterKey,
  itemIdFromPath,
  KEY_SIZE,
  loadOwnerWrappedDek,
  masterKeyPath,
  ownerWrappedDekPath,
  readMasterKey,
  requireSecureStorage,
  serializeWrappedDek,
  storeMasterKey,
  storeOwnerWrappedDek,
  unwrapDek,
  wrapDek,
  writeKeyFile,
} from './data-keys';
import { parseHeader, readPlaintextBuffer } from './encrypted-container';
import { ofThisLibrary } from './encrypted-owner';
import { EncryptionError, notInitialized } from './encryption-error';
import {
  dropLibraryKey,
  keepLibraryKey,
  libraryFoldersBelow,
  libraryKeyName,
  libraryKeyNames,
  libraryKeyPath,
  readLibraryKey,
} from './library-keys';

export type KeyPlaces = {
  secureStorage: SecureStorage;
  userDataFolder: string;
  /** The bound account's library folder, which keeps copies of the keys; empty when there is none. */
  libraryFolder: () => string;
};

/** The key of a file that is about to be written, and what has to be known to finish or undo that. */
export type WritingKey = { dek: Buffer; itemId: string; isNew: boolean; wrapped: string; libraryFolder: string };

/** The master key of the running program and every data key that it opens. */
export function createKeyRing({ secureStorage, userDataFolder, libraryFolder }: KeyPlaces) {
  let masterKey: Buffer | null = null;
  /** Keys that a recovery has replaced, by the file that still holds them, until all they open is wrapped anew. */
  const formerKeys = new Map<string, Buffer>();

  function heldKey(): Buffer {
    if (!masterKey) throw notInitialized();
    return masterKey;
  }

  /** `wrapped` in the answer is the same key under the master key held now. */
  function openWrapped(wrapped: string): { dek: Buffer; wrapped: string } {
    const held = heldKey();
    const parts = deserializeWrappedDek(wrapped);
    try {
      return { dek: unwrapDek(parts, held), wrapped };
    } catch (error) {
      for (const former of formerKeys.values()) {
        try {
          const dek = unwrapDek(parts, former);
          return { dek, wrapped: serializeWrappedDek(wrapDek(dek, held)) };
        } catch {
          // Not this one either.
        }
      }
      throw error;
    }
  }

  const store = (itemId: string, wrapped: string) =>
    storeOwnerWrappedDek(userDataFolder, itemId, wrapped, secureStorage);
  const load = (itemId: string) => openWrapped(loadOwnerWrappedDek(userDataFolder, itemId, secureStorage));

  /** A crash in the middle of a rewrite leaves two keys for one path. The content tells which of them it needs. */
  function settleInterruptedWrite(path: string, itemId: string) {
    const former = formerDekPath(userDataFolder, itemId);
    if (!existsSync(former)) return;
    const current = ownerWrappedDekPath(userDataFolder, itemId);
    const opensContent = (keyFile: string) => {
      try {
        const { dek } = openWrapped(secureStorage.decrypt(readFileSync(keyFile)));
        readPlaintextBuffer(path, dek, 0, 0);
        return true;
      } catch {
        return false;
      }
    };
    if (opensContent(current)) rmSync(former, { force: true });
    else if (opensContent(former)) renameSync(former, current);
  }

  function dekOf(path: string): Buffer {
    const itemId = itemIdFromPath(path);
    settleInterruptedWrite(path, itemId);
    return load(itemId).dek;
  }

  /**
   * The key for content that replaces the whole file: the one that the path has, or a new one, durable at once. To be
   * followed by `place` or `giveUp`.
   */
  function getOrCreateDek(path: string): WritingKey {
    const held = heldKey();
    const itemId = itemIdFromPath(path);
    const library = libraryFolder();
    settleInterruptedWrite(path, itemId);
    try {
      const key = load(itemId);
      return { ...key, itemId, isNew: false, libraryFolder: library };
    } catch {
      // None yet, or one that does not open: a keyring that is locked for a moment must not cost the stored content.
      const dek = generateDek();
      const key = {
        dek,
        itemId,
        isNew: true,
        wrapped: serializeWrappedDek(wrapDek(dek, held)),
        libraryFolder: library,
      };
      const [current, former] = [ownerWrappedDekPath(userDataFolder, itemId), formerDekPath(userDataFolder, itemId)];
      if (existsSync(current) && !existsSync(former)) renameSync(current, former);
      try {
        store(itemId, key.wrapped);
      } catch (error) {
        giveUp(key);
        throw error;
      }
      return key;
    }
  }

  /** Lets `put` replace the file by `ciphertext`, which begins with its header, and keeps the keys in step. */
  function place(path: string, key: WritingKey, ciphertext: Buffer, put: () => void) {
    const copy = parseHeader(ciphertext).iv.toString('hex');
    const formerCopy = libraryKeyName(path);
    keepLibraryKey(key.libraryFolder, copy, key.wrapped);
    try {
      put();
    } catch (error) {
      dropLibraryKey(key.libraryFolder, copy);
      throw error;
    }
    // From here on nothing may fail, or the caller would bring back the key of content that is gone.
    dropLibraryKey(key.libraryFolder, formerCopy);
    try {
      rmSync(formerDekPath(userDataFolder, key.itemId), { force: true });
    } catch (error) {
      console.warn('tavlo: a replaced key could not be removed', error);
    }
  }

  /** The content was not written: the key of what is there counts again. */
  function giveUp({ itemId, isNew }: WritingKey) {
    const former = formerDekPath(userDataFolder, itemId);
    if (isNew && existsSync(former)) renameSync(former, ownerWrappedDekPath(userDataFolder, itemId));
  }

  // --- Another master key -------------------------------------------------------------------------------------------

  const formerKeyFiles = () =>
    readdirSync(userDataFolder)
      .filter((name) => /^mek\.bin\.previous(-\d+)?$/.test(name))
      .map((name) => join(userDataFolder, name));

  function holdFormerKey(file: string) {
    try {
      formerKeys.set(file, readMasterKey(file, secureStorage));
    } catch {
      // It stays on the disk: the keyring that opens it may come back.
    }
  }

  /** Takes a recovered key in the place of the one held. Files that the former key opens stay readable throughout. */
  function adoptMasterKey(key: Buffer) {
    if (key.length !== KEY_SIZE) throw new EncryptionError('INVALID_MEK', 'Invalid master key');
    const path = masterKeyPath(userDataFolder);
    if (existsSync(path) && !masterKey?.equals(key)) {
      let aside = `${path}.previous`;
      for (let number = 2; existsSync(aside); number += 1) aside = `${path}.previous-${number}`;
      writeKeyFile(aside, readFileSync(path));
      holdFormerKey(aside);
    }
    storeMasterKey(key, secureStorage, userDataFolder);
    masterKey = key;
  }

  /**
   * Wraps whatever only a former master key opens under the one held now. Each key is read and written in one go, so
   * that nothing comes between; the event loop, which also takes in live media, gets its turn after each.
   */
  async function wrapKeysAnew(libraryRoot: string) {
    const files = [...formerKeys.keys()];
    if (files.length === 0) return;
    let complete = true;
    const renew = async (read: () => string, write: (wrapped: string) => void) => {
      await nextTurn();
      let stored: string;
      try {
        stored = read();
      } catch {
        complete = false; // it may be readable at the next start, and then need a former key
        return;
      }
      let renewed: string;
      try {
        renewed = openWrapped(stored).wrapped;
      } catch {
        return; // opens with no key that we have and stays as it is
      }
      if (renewed !== stored) write(renewed);
    };
    const deks = dekFolder(userDataFolder);
    for (const name of existsSync(deks) ? await readdir(deks) : []) {
      if (!/\.bin(\.old)?$/.test(name)) continue;
      const path = join(deks, name);
      await renew(
        () => secureStorage.decrypt(readFileSync(path)),
        (wrapped) => writeKeyFile(path, secureStorage.encrypt(wrapped)),
      );
    }
    for (const library of libraryFoldersBelow(libraryRoot)) {
      for (const name of libraryKeyNames(library)) {
        const path = libraryKeyPath(library, name);
        await renew(
          () => readFileSync(path, 'utf8'),
          (wrapped) => writeKeyFile(path, wrapped),
        );
      }
    }
    for (const file of complete ? files : []) {
      rmSync(file, { force: true });
      formerKeys.delete(file);
    }
  }

  // --- Moved libraries ----------------------------------------------------------------------------------------------

  /** Gives encrypted files that have no fitting key on this machine the one that their library brought along. */
  async function relinkLibraryKeys(folders: string[]) {
    const library = libraryFolder();
    for (const folder of folders) {
      for await (const path of filesBelow(folder)) {
        const copy = readLibraryKey(library, libraryKeyName(path));
        if (copy !== null) relink(path, copy);
      }
    }
  }

  function relink(path: string, copy: string) {
    const itemId = itemIdFromPath(path);
    let brought: ReturnType<typeof openWrapped>;
    try {
      brought = openWrapped(copy);
    } catch {
      return; // from a library of another master key
    }
    try {
      if (load(itemId).dek.equals(brought.dek)) return;
    } catch {
      // Missing or unreadable: that is what the copy is for.
    }
    store(itemId, brought.wrapped);
  }

  return {
    /** Reads the master key or makes the first one. */
    open() {
      masterKey = getMasterKey(secureStorage, userDataFolder);
      for (const file of formerKeyFiles()) holdFormerKey(file);
    },
    isOpen: () => masterKey !== null,
    masterKey: heldKey,
    adoptMasterKey,
    /** Throws when a new master key could not be kept here. */
    checkKeysCanBeKept() {
      requireSecureStorage(secureStorage);
      const probe = join(dirname(masterKeyPath(userDataFolder)), 'mek.bin.check');
      writeKeyFile(probe, '');
      rmSync(probe, { force: true });
    },
    wrapKeysAnew,
    relinkLibraryKeys,
    dekOf,
    getOrCreateDek,
    place,
    giveUp,
  };
}

/** Every file of a library folder, one per turn of the event loop. Links are not followed. */
async function* filesBelow(folder: string): AsyncGenerator<string> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    if (!ofThisLibrary(entry.name)) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* filesBelow(path);
    else if (entry.isFile()) {
      await nextTurn();
      yield path;
    }
  }
}
