import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { claimLegacyFiles, disk, libraryDir, readOwner, safeAccountId, writeOwner } from './account-home';
import { splitLibraryByOwner } from './library-split';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tavlo-home-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

function files(contents: Record<string, string>) {
  for (const [name, content] of Object.entries(contents)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), content);
  }
}

function contents(): Record<string, string> {
  const found = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter((name) =>
    statSync(join(root, name)).isFile(),
  );
  return Object.fromEntries(found.sort().map((name) => [name, readFileSync(join(root, name), 'utf8')]));
}

test.each([
  ['  user_1-a ', 'user_1-a'],
  ['a'.repeat(128), 'a'.repeat(128)],
  ['a'.repeat(129), ''],
  ['../other', ''],
  ['a.b', ''],
  ['', ''],
  [undefined, ''],
])('account id %j names the folder %j', (id, safe) => expect(safeAccountId(id)).toBe(safe));

test('keeps the first account as the owner of the library root, even if the file that names it is lost', async () => {
  expect(readOwner(root)).toBe('');
  expect(writeOwner(root, 'ann')).toBe('ann');
  expect(libraryDir('/lib', 'ann', readOwner(root))).toBe('/lib');
  expect(libraryDir('/lib', 'bob', readOwner(root))).toBe(join('/lib', 'accounts', 'bob'));
  expect(libraryDir('/lib', '../bob', 'ann')).toBe(join('/lib', 'signed-out'));
  for (const account of ['zoe', 'ann']) {
    files({ [`accounts/${account}/workspace.json`]: '{}' });
    await wait(20); // folders made at the same moment have the same age
  }
  for (const damaged of ['', '{"userId":"../x"}', 'null']) {
    writeFileSync(join(root, 'library-owner.json'), damaged);
    expect(readOwner(root)).toBe('zoe');
  }
  rmSync(join(root, 'library-owner.json'));
  expect(readOwner(root)).toBe('zoe');
});

const logsAndRows = (home: string) => ({
  [`${home}murri.sqlite`]: 'rows',
  [`${home}murri.sqlite-wal`]: 'newest rows',
});

test('completes a move that was interrupted between the log and its database', () => {
  files({ 'murri.sqlite': 'rows', 'accounts/ann/murri.sqlite-wal': 'newest rows', 'directory.json': 'old' });
  files({ 'accounts/ann/directory.json': 'kept' });
  expect(claimLegacyFiles(root, 'ann')).toEqual({ home: join(root, 'accounts/ann'), claimed: true });
  expect(contents()).toEqual({
    ...logsAndRows('accounts/ann/'),
    'accounts/ann/directory.json': 'kept',
    'directory.json': 'old',
  });
});

test('never moves a log beside another database', () => {
  files({ ...logsAndRows(''), 'accounts/ann/murri.sqlite': 'other rows' });
  const before = contents();
  expect(claimLegacyFiles(root, 'ann').claimed).toBe(false);
  expect(contents()).toEqual(before);
});

test("moves the log back if its database can't be moved", () => {
  files(logsAndRows(''));
  const locked = {
    ...disk,
    renameSync(from: string, to: string) {
      if (from === join(root, 'murri.sqlite')) throw new Error('EBUSY');
      disk.renameSync(from, to);
    },
  };
  expect(() => claimLegacyFiles(root, 'ann', locked)).toThrow('EBUSY');
  expect(contents()).toEqual(logsAndRows(''));
});

test('moves the database of the oldest versions with its log, and gives both the new name', () => {
  files({ 'brivel.sqlite': 'rows', 'brivel.sqlite-wal': 'newest rows' });
  claimLegacyFiles(root, 'ann');
  expect(contents()).toEqual(logsAndRows('accounts/ann/'));
});

/** Encrypted files begin with their owner here; their keys are kept by path, as in the program. */
function encryptedLibrary(given: Record<string, string>) {
  files(given);
  const keys = new Map<string, string>();
  for (const [name, content] of Object.entries(given)) {
    if (content.startsWith('for ')) keys.set(join(root, name), name);
  }
  return {
    keys,
    peekOwnerId: (path: string) => /^for (\S+)/.exec(readFileSync(path, 'utf8'))?.[1] ?? '',
    relocateDek(from: string, to: string) {
      const key = keys.get(from);
      if (!key) return false;
      keys.delete(from);
      keys.set(to, key);
      return true;
    },
    log: () => {},
  };
}

test('moves only what belongs to other accounts, with its side files and keys', () => {
  const library = encryptedLibrary({
    'Meetings/A/meeting.json': '{}',
    'Meetings/A/audio/sound.mp4': 'for bob',
    'Meetings/B/sound.mp4': 'for ann',
    'videos/x.mp4': 'for bob',
    'videos/x.json': '{"id":"rec-1"}',
    'videos/x.mp4.shares.json': '{}',
    'videos/x.narration/clip.webm': 'for bob',
    'videos/note-shots/rec-1/note-001.jpg': 'for bob',
    'videos/note-shots/rec-2/note-001.jpg': 'for ann',
    'videos/plain.mp4': 'film',
    'voice/v.webm': 'for bob',
    'voice/w.webm': 'for ann',
    'notes.json': '{}',
    '.hidden/y.mp4': 'for bob',
    'signed-out/z.mp4': 'for bob',
    'accounts/bob/videos/x.mp4': 'taken',
  });
  // A link can lead to the whole disk, so it isn't followed.
  symlinkSync(join(root, 'Meetings', 'A'), join(root, 'Meetings', 'link'));
  expect(splitLibraryByOwner(root, 'ann', library)).toEqual({ moved: 3 });
  rmSync(join(root, 'Meetings', 'link'));
  expect(Object.keys(contents()).filter((name) => name.startsWith('accounts/'))).toEqual([
    'accounts/bob/Meetings/A/audio/sound.mp4',
    'accounts/bob/Meetings/A/meeting.json',
    'accounts/bob/videos/note-shots/rec-1/note-001.jpg',
    'accounts/bob/videos/x-2.json',
    'accounts/bob/videos/x-2.mp4',
    'accounts/bob/videos/x-2.mp4.shares.json',
    'accounts/bob/videos/x-2.narration/clip.webm',
    'accounts/bob/videos/x.mp4',
    'accounts/bob/voice/v.webm',
  ]);
  expect(Object.keys(contents())).toHaveLength(16);
  // Every encrypted file still has its key, wherever it lies now.
  const encrypted = Object.entries(contents()).filter(([, content]) => content.startsWith('for '));
  expect(new Set(library.keys.keys())).toEqual(new Set(encrypted.map(([name]) => join(root, name))));
});

test("leaves files where they are if one of their keys can't be moved", () => {
  const library = encryptedLibrary({ 'Meetings/A/1.mp4': 'for bob', 'Meetings/A/2.mp4': 'for bob' });
  const before = contents();
  const relocateDek = (from: string, to: string) => {
    if (from.endsWith('2.mp4')) throw new Error('EACCES');
    return library.relocateDek(from, to);
  };
  expect(splitLibraryByOwner(root, 'ann', { ...library, relocateDek })).toEqual({ moved: 0 });
  expect(contents()).toEqual(before);
  expect([...library.keys.keys()].sort()).toEqual(Object.keys(before).map((name) => join(root, name)));
});
