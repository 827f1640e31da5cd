import { isIdOf } from '../account/account-home';
import { findEncryptedOwnerId, peekOwnerId } from './encryption/encrypted-owner';
import { hasSettled } from './folder-memory';
import { statOf } from './folders';

type Hooks = {
  /** Whose library is in use; empty when nobody is signed in. */
  libraryUserId: () => string;
};

let hooks: Hooks = { libraryUserId: () => '' };

export function configure(given: Partial<Hooks>): void {
  hooks = { ...hooks, ...given };
}

/** Listings ask about thousands of files, and reading each takes minutes on a hard disk. */
const known = new Map<string, { changedMs: number; ownerId: string }>();

/**
 * Whether a file or folder of the library was encrypted for another account. For the one in use it isn't there, until it
 * is brought to its own library when an account is bound. What is not encrypted belongs to whose library it lies in.
 */
export function isOfAnotherAccount(path: string, changedMs = statOf(path)?.mtimeMs): boolean {
  const userId = hooks.libraryUserId();
  if (!userId || changedMs === undefined) return false;
  const before = known.get(path);
  const ownerId = before?.changedMs === changedMs ? before.ownerId : peekOwnerId(path) || findEncryptedOwnerId(path);
  // One that is being copied here may have no beginning yet.
  if (hasSettled(changedMs)) known.set(path, { changedMs, ownerId });
  return ownerId !== '' && !isIdOf(ownerId, userId);
}
