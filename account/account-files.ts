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
 * Keeps track of the bound account, which is the one whose files are in use. Each account has a home with its catalogue
 * and tokens, and a library folder. While no account is bound, signed-out ones take their place.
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
     * Called before the files of an account are opened. The first account becomes the owner of the library root, unless
     * `rootOwner` finds that it belongs to another one. The owner also gets the files of versions without accounts.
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
