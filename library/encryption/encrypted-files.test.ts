import {
  appendFileSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { standInStorage } from '../../tests/secure-storage';
import { createEncryptedFiles } from './encrypted-files';
import { itemIdFromPath, ownerWrappedDekPath, relocateKeys } from './key-files';

const MIB = 1024 * 1024;
let userDataFolder: string;
let library: string;
let film: string;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  userDataFolder = mkdtempSync(join(tmpdir(), 'tavlo-encrypted-'));
  library = join(userDataFolder, 'library');
  film = join(library, 'film.mp4');
  mkdirSync(library);
});
afterEach(() => rmSync(userDataFolder, { recursive: true }));

/** Opens the encrypted files, as the program does when it starts. */
function started(secureStorage = standInStorage('login')) {
  const storage = createEncryptedFiles({ secureStorage, userDataFolder, libraryFolder: () => library });
  storage.init();
  return storage;
}

const libraryKeys = () => readdirSync(join(library, 'keys'));
const code = (text: string) => expect.objectContaining({ code: text });

test.each([
  [10 * MIB, 'small', 10_485_904],
  [10 * MIB + 1, 'stream', 10_485_985],
])('a file of %i bytes is encrypted in place: %s', async (size, method, stored) => {
  const storage = started();
  writeFileSync(film, Buffer.alloc(size, 'film'));
  const recorded = new Date('2024-05-06T07:08:09Z');
  utimesSync(film, recorded, recorded);
  // The second request waits for the first.
  const results = await Promise.all([storage.encryptFile(film, 'ann'), storage.encryptFile(film, 'ann')]);
  expect(results).toEqual([
    { encrypted: true, method, size },
    { encrypted: false, reason: 'already_encrypted' },
  ]);
  expect(statSync(film)).toMatchObject({ size: stored, mtime: recorded });
  expect(readdirSync(library)).toEqual(['film.mp4', 'keys']);

  const later = started();
  expect(later.plaintextSize(film, 'ann')).toBe(size);
  expect(later.readPlainBytes(film, 'ann').equals(Buffer.alloc(size, 'film'))).toBe(true);
  expect(() => later.readPlainBytes(film, 'bob')).toThrow(code('ACCOUNT_MISMATCH'));
  expect(() => later.readPlainBytes(film, '')).toThrow(code('NOT_AUTHENTICATED'));
});

test("opens a film with a wrong bit in its owner's id", async () => {
  const owner = '0f8fad5b-d9cb-469f-a165-70867728950e';
  writeFileSync(film, 'film');
  await started().encryptFile(film, owner);
  const bytes = readFileSync(film);
  bytes[25] = (bytes[25] ?? 0) ^ 4;
  writeFileSync(film, bytes);
  expect(started().readPlainBytes(film, owner).toString()).toBe('film');
  expect(() => started().readPlainBytes(film, owner.replace('fad5', 'fab3'))).toThrow(code('ACCOUNT_MISMATCH'));
});

test('keeps what is written to a file while it is being encrypted', async () => {
  const storage = started();
  writeFileSync(film, Buffer.alloc(11 * MIB));
  const encrypting = storage.encryptFile(film, 'ann');
  setTimeout(() => appendFileSync(film, 'end'), 5);
  expect(await encrypting).toMatchObject({ encrypted: true, size: 11 * MIB + 3 });
  expect(storage.readPlainBytes(film, 'ann').subarray(-3).toString()).toBe('end');

  const notes = join(library, 'notes.md');
  writeFileSync(notes, 'old');
  const encryptingNotes = storage.encryptFile(notes, 'ann');
  storage.writeEncrypted(notes, 'new', 'ann');
  await encryptingNotes;
  expect(storage.readPlainBytes(notes, 'ann').toString()).toBe('new');
});

test('keeps the key of a rewritten text, and one copy of it in the library', () => {
  const storage = started();
  const notes = join(library, 'Meetings', 'notes.md');
  storage.writeEncrypted(notes, 'first', 'ann');
  const key = ownerWrappedDekPath(userDataFolder, itemIdFromPath(notes));
  const [stored, copies, file] = [readFileSync(key), libraryKeys(), readFileSync(notes)];
  storage.writeEncrypted(notes, 'second', 'ann');
  expect(readFileSync(key)).toEqual(stored);
  expect(readdirSync(dirname(key))).toHaveLength(2);
  expect(libraryKeys()).toHaveLength(1);
  expect(libraryKeys()).not.toEqual(copies);
  expect(readFileSync(notes).subarray(8, 20)).not.toEqual(file.subarray(8, 20));
  expect(storage.readPlainBytes(notes, 'ann').toString()).toBe('second');
});

test('loses nothing if the keyring is locked for a moment', () => {
  const notes = join(library, 'notes.md');
  const keyring = standInStorage('login');
  const storage = started(keyring);
  storage.writeEncrypted(notes, 'first', 'ann');
  const locked = vi.spyOn(keyring, 'decrypt').mockImplementation(() => {
    throw new Error('locked');
  });
  mkdirSync(`${notes}.tmp`); // nothing can be written beside the file
  expect(() => storage.writeEncrypted(notes, 'second', 'ann')).toThrow();
  locked.mockRestore();
  expect(storage.readPlainBytes(notes, 'ann').toString()).toBe('first');

  // The same after a crash: the new key was stored, but not the new content.
  const key = ownerWrappedDekPath(userDataFolder, itemIdFromPath(notes));
  renameSync(key, `${key}.old`);
  storage.writeEncrypted(join(library, 'other.md'), 'other', 'ann');
  writeFileSync(key, readFileSync(ownerWrappedDekPath(userDataFolder, itemIdFromPath(join(library, 'other.md')))));
  expect(started().readPlainBytes(notes, 'ann').toString()).toBe('first');
  expect(existsSync(`${key}.old`)).toBe(false);
});

test.each([
  ['cannot be decrypted', () => started(standInStorage('another'))],
  [
    'has the wrong length',
    () => {
      writeFileSync(join(userDataFolder, 'mek.bin'), standInStorage('login').encrypt('short'));
      return started();
    },
  ],
])('a master key that %s stays as it is', (_name, start) => {
  started();
  expect(start).toThrow(code('MEK_DECRYPT_FAILED'));
  expect(existsSync(join(userDataFolder, 'mek.bin'))).toBe(true);
});

test('without a keyring nothing is encrypted and no key is made', async () => {
  const storage = createEncryptedFiles({
    secureStorage: standInStorage(null),
    userDataFolder,
    libraryFolder: () => library,
  });
  expect(storage.init()).toMatchObject({ ok: false, code: 'KEYCHAIN_UNAVAILABLE' });
  expect(storage.status()).toEqual({ enabled: false, available: false, reason: 'not_initialized' });
  expect(() => storage.writeEncrypted(film, 'text', 'ann')).toThrow(code('ENCRYPTION_UNAVAILABLE'));
  await expect(storage.encryptFile(film, 'ann')).rejects.toEqual(code('NOT_INITIALIZED'));
  expect(readdirSync(userDataFolder)).toEqual(['library']);
});

test('moves the key of a file and its copy when the file moves to another account', () => {
  const storage = started();
  const moved = join(library, 'accounts', 'bob', 'film.mp4');
  storage.writeEncrypted(film, 'film', 'bob');
  const copies = libraryKeys();
  expect(relocateKeys(userDataFolder, library, film, moved)).toBe(true);
  mkdirSync(dirname(moved), { recursive: true });
  renameSync(film, moved);
  expect(storage.readPlainBytes(moved, 'bob').toString()).toBe('film');
  expect(readdirSync(join(library, 'accounts', 'bob', 'keys'))).toEqual(copies);
  expect(libraryKeys()).toEqual([]);
  expect(relocateKeys(userDataFolder, library, film, moved)).toBe(false);
});

test('opens a film after it was renamed or moved, and copies its key to the new library', async () => {
  const storage = started();
  let other = join(library, 'other.mp4');
  for (const path of [film, other]) {
    writeFileSync(path, path);
    await storage.encryptFile(path, 'ann');
  }
  const texts = () => [film, other].map((path) => storage.readPlainBytes(path, 'ann').toString());
  const [first, second] = texts();
  renameSync(film, `${film}.aside`);
  renameSync(other, film);
  renameSync(`${film}.aside`, other);
  expect(texts()).toEqual([second, first]);

  // The library moves without its keys.
  const keys = libraryKeys();
  rmSync(join(library, 'keys'), { recursive: true });
  renameSync(library, join(userDataFolder, 'elsewhere'));
  library = join(userDataFolder, 'elsewhere');
  [film, other] = ['film.mp4', 'other.mp4'].map((name) => join(library, name)) as [string, string];
  expect(texts()).toEqual([second, first]);
  await storage.relinkLibraryKeys([library]);
  expect(libraryKeys()).toEqual(keys);
});

test('replaces a damaged copy of a key in the library by the one on this computer', async () => {
  started().writeEncrypted(film, 'film', 'ann');
  const copy = join(library, 'keys', String(libraryKeys()[0]));
  writeFileSync(copy, 'damaged');
  await started().relinkLibraryKeys([library]);
  rmSync(join(userDataFolder, 'deks'), { recursive: true });
  expect(started().readPlainBytes(film, 'ann').toString()).toBe('film');
});

test('shows the keys that an earlier version has hidden, and restores deleted ones', async () => {
  const texts = ['one', 'two', 'three'].map((name) => join(library, `${name}.md`));
  for (const path of texts) started().writeEncrypted(path, path, 'ann');
  await started().relinkLibraryKeys([library]);
  const [shown, hidden] = ['keys', '.tavlo-keys'].map((name) => join(library, name)) as [string, string];
  const keys = libraryKeys();
  renameSync(shown, hidden);
  await started().relinkLibraryKeys([library]);
  expect([libraryKeys(), existsSync(hidden)]).toEqual([keys, false]);
  // An earlier version was used again for a while: both folders exist, and one key is in both.
  mkdirSync(hidden);
  for (const name of keys.slice(1)) renameSync(join(shown, name), join(hidden, name));
  copyFileSync(join(shown, String(keys[0])), join(hidden, String(keys[0])));
  const deks = join(userDataFolder, 'deks');
  renameSync(deks, `${deks}.aside`);
  expect(texts.map((path) => started().readPlainBytes(path, 'ann').toString())).toEqual(texts);
  renameSync(`${deks}.aside`, deks);
  await started().relinkLibraryKeys([library]);
  expect([libraryKeys(), readdirSync(hidden)]).toEqual([keys, [keys[0]]]);

  for (const folder of [shown, hidden]) rmSync(folder, { recursive: true });
  started().writeEncrypted(join(library, 'new.md'), 'new', 'ann');
  await started().relinkLibraryKeys([library]);
  expect(libraryKeys()).toEqual(expect.arrayContaining(keys));
});
