import * as fs from 'node:fs';
import { join } from 'node:path';
import { writeStateFileSync } from '../core/state-file';
import type { AccountTokens } from './account-state';

/**
 * Several people can use Tavlo as one user of the computer. Each of their accounts has a home of its own in the
 * user-data folder, with its catalogue and tokens, and a library folder of its own below the library root. The first
 * account ever bound owns the root itself, unless the files in it show that it belongs to another one.
 */

type Kind = { isDirectory(): boolean; isFile(): boolean };
export type FolderEntry = Kind & { name: string };

/** The functions of the file system that are used here. `writeFileSync` must replace a file whole or not at all. */
export type FileSystem = {
  existsSync(path: string): boolean;
  readFileSync(path: string, encoding: 'utf8'): string;
  writeFileSync(path: string, text: string): void;
  mkdirSync(path: string, options: { recursive: true; mode?: number }): unknown;
  renameSync(from: string, to: string): void;
  statSync(path: string): { isDirectory(): boolean; birthtimeMs: number; mtimeMs: number };
  lstatSync(path: string): Kind;
  readdirSync(path: string, options: { withFileTypes: true }): FolderEntry[];
};

export const disk: FileSystem = { ...fs, writeFileSync: writeStateFileSync };

/** Where each connection is kept, encrypted, in the account's home. */
export const TOKEN_FILES: Record<keyof AccountTokens, string> = {
  slackToken: 'slack-token.bin',
  slackUserToken: 'slack-user-token.bin',
  slackRenewal: 'slack-renewal.bin',
  googleTokens: 'google-calendar.bin',
  outlookTokens: 'outlook-calendar.bin',
  teamsTokens: 'teams-share.bin',
};

/** All files that belong in an account's home. Any other file is in the folder that all accounts share. */
const ACCOUNT_FILES = [
  'murri.sqlite',
  'murri.sqlite-wal',
  'murri.sqlite-shm',
  ...Object.values(TOKEN_FILES),
  'slack-identity.json',
  'directory.json',
  'workspace.json',
];

const DATABASE = 'murri.sqlite';
const LEGACY_DATABASE = 'brivel.sqlite';
const DATABASE_COMPANIONS = ['-wal', '-shm', '-journal'];
const OWNER_FILE = 'library-owner.json';

/** Stands for the owner of the library root while nobody knows who that is. No account has this id. */
export const UNKNOWN_OWNER = '?';

/** Returns the id if it can safely name a folder, or else an empty text, which stands for "no account". */
export function safeAccountId(id: unknown): string {
  const trimmed = typeof id === 'string' ? id.trim() : '';
  return /^[A-Za-z0-9_-]{1,128}$/.test(trimmed) ? trimmed : '';
}

/**
 * Whether an id that was read from a file is that of an account. Ids are long and random, so one that differs in a
 * single character is the same id, damaged on the disk.
 */
export function matchesAccountId(told: string, id: unknown): boolean {
  if (told === id) return true;
  const known = safeAccountId(id);
  const isLong = known.length > 30 && told.length === known.length;
  return isLong && [...known].filter((character, index) => character !== told[index]).length === 1;
}

export function isAccountFile(name: string): boolean {
  return ACCOUNT_FILES.includes(name);
}

export function accountDirectory(userData: string, id: unknown): string {
  const account = safeAccountId(id);
  return userData && account ? join(userData, 'accounts', account) : '';
}

export function signedOutDirectory(userData: string): string {
  return join(userData, 'signed-out');
}

/**
 * Returns the account that owns the library root; empty until an account is bound for the first time. If the file that
 * names the owner is damaged or missing, the account whose home was created first is still the owner.
 */
export function readOwner(userData: string, fsImpl: FileSystem = disk): string {
  try {
    const record: unknown = JSON.parse(fsImpl.readFileSync(join(userData, OWNER_FILE), 'utf8'));
    const owner = ownerId((record as { userId?: unknown } | null)?.userId);
    if (owner) return owner;
  } catch {
    // The age of the homes tells it as well.
  }
  return firstAccount(userData, fsImpl);
}

const ownerId = (id: unknown) => (id === UNKNOWN_OWNER ? id : safeAccountId(id));

const firstAccount = (userData: string, fsImpl: FileSystem) => accountsBy('birthtimeMs', userData, fsImpl)[0] ?? '';

/**
 * Returns the account whose files were in use last, even if it is no longer signed in; empty if there was none. Each
 * change of an account's catalogue updates the time of its home.
 */
export const lastUsedAccount = (userData: string) => accountsBy('mtimeMs', userData).at(-1) ?? '';

function accountsBy(time: 'birthtimeMs' | 'mtimeMs', userData: string, fsImpl = disk): string[] {
  const homes = join(userData, 'accounts');
  if (!fsImpl.existsSync(homes)) return [];
  const found = fsImpl.readdirSync(homes, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  const timeOf = (name: string) => fsImpl.statSync(join(homes, name))[time];
  const accounts = found.map(({ name }) => safeAccountId(name)).filter(Boolean);
  return accounts.sort((one, other) => timeOf(one) - timeOf(other));
}

export function writeOwner(userData: string, id: unknown, fsImpl: FileSystem = disk): string {
  const userId = ownerId(id);
  if (!userData || !userId) return '';
  fsImpl.mkdirSync(userData, { recursive: true, mode: 0o700 });
  fsImpl.writeFileSync(join(userData, OWNER_FILE), JSON.stringify({ userId }));
  return userId;
}

/** The library folder of an account: the root for its owner, a folder below it for everybody else. */
export function libraryDir(root: string, id: unknown, ownerId: unknown): string {
  if (!root) return '';
  const account = safeAccountId(id);
  if (!account) return join(root, 'signed-out');
  return account === safeAccountId(ownerId) ? root : join(root, 'accounts', account);
}

/**
 * Moves the files that older versions kept in the user-data folder into the owner's home. Nothing is overwritten, so
 * it can run at every binding.
 */
export function claimLegacyFiles(userData: string, id: unknown, fsImpl: FileSystem = disk) {
  const home = accountDirectory(userData, id);
  if (!home) return { home: '', claimed: false };
  fsImpl.mkdirSync(home, { recursive: true, mode: 0o700 });
  const moved = moveAccountFiles(userData, home, fsImpl);
  const renamed = moveDatabase(join(userData, LEGACY_DATABASE), join(home, DATABASE), fsImpl);
  return { home, claimed: moved || renamed };
}

function moveAccountFiles(from: string, to: string, fsImpl: FileSystem): boolean {
  let moved = moveDatabase(join(from, DATABASE), join(to, DATABASE), fsImpl);
  for (const name of ACCOUNT_FILES.filter((file) => !file.startsWith(DATABASE))) {
    if (!fsImpl.existsSync(join(from, name)) || fsImpl.existsSync(join(to, name))) continue;
    fsImpl.renameSync(join(from, name), join(to, name));
    moved = true;
  }
  return moved;
}

/**
 * A database and its logs move together or not at all: a log beside the wrong database destroys it. The logs go
 * first, so that a move cut off by a crash is completed by the next one.
 */
function moveDatabase(from: string, to: string, fsImpl: FileSystem): boolean {
  if (!fsImpl.existsSync(from) || fsImpl.existsSync(to)) return false;
  const companions = DATABASE_COMPANIONS.filter((suffix) => fsImpl.existsSync(from + suffix));
  const moved: string[] = [];
  try {
    for (const suffix of [...companions, '']) {
      fsImpl.renameSync(from + suffix, to + suffix);
      moved.push(suffix);
    }
  } catch (error) {
    for (const suffix of moved.reverse()) fsImpl.renameSync(to + suffix, from + suffix);
    throw error;
  }
  return true;
}
