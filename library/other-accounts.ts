import { matchesAccountId } from '../account/account-home';
import { findEncryptedOwnerId, peekOwnerId } from './encryption/encrypted-owner';
import { hasSettled } from './folder-memory';
import { statOf } from './folders';

type Hooks = {
  /** The user whose library is in use, or empty if nobody is signed in. */
  libraryUserId: () => string;
};

let hooks: Hooks = { libraryUserId: () => '' };

export function configure(given: Partial<Hooks>): void {
  hooks = { ...hooks, ...given };
}

/** The owners found so far. Lists ask about thousands of files, and reading them all takes minutes on a hard disk. */
const known = new Map<string, { changedMs: number; ownerId: string }>();

/**
 * Whether a file or folder in the library was encrypted for another account. If so, it is hidden from the account in
 * use, until it is moved to its own library when the account changes. Plain files belong to the library that they are
 * in.
 */
export function isOfAnotherAccount(path: string, changedMs = statOf(path)?.mtimeMs): boolean {
  const userId = hooks.libraryUserId();
  if (!userId || changedMs === undefined) return false;
  const before = known.get(path);
  const ownerId = before?.changedMs === changedMs ? before.ownerId : peekOwnerId(path) || findEncryptedOwnerId(path);
  // A file that is still being copied here may not have its first bytes yet.
  if (hasSettled(changedMs)) known.set(path, { changedMs, ownerId });
  return ownerId !== '' && !matchesAccountId(ownerId, userId);
}
