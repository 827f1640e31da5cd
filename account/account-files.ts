import { join } from 'node:path';
import {
  accountDirectory,
  claimLegacyFiles,
  libraryDir,
  readOwner,
  safeAccountId,
  signedOutDirectory,
  writeOwner,
} from './account-home';

export type AccountFiles = ReturnType<typeof createAccountFiles>;

/**
 * Whose files are in use: each account has a home with its catalogue and tokens, and a library folder. While nobody is
 * bound, the signed-out ones take their place.
 */
export function createAccountFiles(userData: string) {
  let boundAccountId = '';
  /** The first account ever bound on this computer; the library root itself is its library. */
  let libraryOwnerId = '';

  const accountDataRoot = () => accountDirectory(userData, boundAccountId) || signedOutDirectory(userData);
  const ownerId = () => {
    libraryOwnerId ||= readOwner(userData);
    return libraryOwnerId;
  };

  return {
    boundAccountId: () => boundAccountId,
    libraryOwnerId: ownerId,
    accountDataRoot,
    sqlitePath: () => join(accountDataRoot(), 'murri.sqlite'),
    libraryFolder: (root: string) => libraryDir(root, boundAccountId, ownerId()),

    /** Makes ready what an account finds from times before there were accounts. */
    prepareFor(accountId: string) {
      if (!accountId) return;
      if (!ownerId()) libraryOwnerId = writeOwner(userData, accountId);
      if (accountId === ownerId()) claimLegacyFiles(userData, accountId);
    },

    use(accountId: string) {
      boundAccountId = safeAccountId(accountId);
    },
  };
}
