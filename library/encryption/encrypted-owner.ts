import { join } from 'node:path';
import { matchesAccountId } from '../../account/account-home';
import { SKIP_LIBRARY_SPLIT } from '../../account/library-split';
import { namesIn, statOf } from '../folders';
import { hasMagic, parseHeader, readHeaderBytes } from './encrypted-container';
import { EncryptionError, notSignedIn } from './encryption-error';

/** Whether an entry of a library folder belongs to the account that owns the folder. */
export function isOwnLibraryEntry(name: string): boolean {
  return !name.startsWith('.') && !SKIP_LIBRARY_SPLIT.includes(name);
}

/** Returns the owner of an encrypted file, or an empty string if the file is plain or can't be read. */
export function peekOwnerId(path: string): string {
  try {
    const header = readHeaderBytes(path);
    // Most files are plain, and throwing an error for each of them would take longer than reading it.
    return hasMagic(header) ? parseHeader(header).ownerId : '';
  } catch {
    return '';
  }
}

/**
 * Returns the owner of the first encrypted file that a breadth-first search finds. Opens only a few files, because this
 * runs whenever the account changes. For `maxFiles` and `maxDepth`, 0 stands for the usual limit.
 */
export function findEncryptedOwnerId(
  libraryRoot: string,
  { maxFiles = 0, maxDepth = 0 }: { maxFiles?: number; maxDepth?: number } = {},
): string {
  if (!libraryRoot.trim()) return '';
  let filesLeft = maxFiles > 0 ? maxFiles : 120;
  const deepest = maxDepth > 0 ? maxDepth : 4;
  const folders = [{ path: libraryRoot, depth: 0 }];
  for (const { path: folder, depth } of folders) {
    for (const name of namesIn(folder).filter(isOwnLibraryEntry)) {
      const path = join(folder, name);
      const found = statOf(path);
      if (!found) continue;
      if (found.isDirectory()) {
        if (depth < deepest) folders.push({ path, depth: depth + 1 });
        continue;
      }
      const owner = peekOwnerId(path);
      if (owner) return owner;
      filesLeft -= 1;
      if (filesLeft <= 0) return '';
    }
  }
  return '';
}

export type Access = { allowed: true; role: 'owner'; ownerId: string };

/** Throws unless the user owns the encrypted file. `header` is the beginning of the file. */
export function checkAccess(header: Buffer, userId: string | null | undefined): Access {
  if (!userId) throw notSignedIn();
  const { ownerId } = parseHeader(header);
  // The id in the header may be damaged, so this returns the one that the user signed in with.
  if (matchesAccountId(ownerId, userId)) return { allowed: true, role: 'owner', ownerId: userId };
  const mismatch = new EncryptionError(
    'ACCOUNT_MISMATCH',
    `Access denied: this item belongs to account "${ownerId}" but you are signed in as "${userId}". ` +
      'Sign in with the correct account to access this data.',
  );
  throw Object.assign(mismatch, { ownerId, currentUserId: userId });
}
