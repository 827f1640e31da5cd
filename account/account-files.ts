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
  /** The account whose library is the library root itself. */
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

    /**
     * Makes ready what an account finds from times before there were accounts. The first one gets the library root,
     * unless `rootOwner` finds out that it is another's.
     */
    prepareFor(accountId: string, rootOwner: () => string) {
      if (!accountId) return;
      if (!safeAccountId(ownerId())) libraryOwnerId = writeOwner(userData, rootOwner());
      if (accountId === ownerId()) claimLegacyFiles(userData, accountId);
    },

    use(accountId: string) {
      boundAccountId = safeAccountId(accountId);
    },
  };
}
