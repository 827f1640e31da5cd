import { createEncryptedStorage } from '../library/encryption/encrypted-storage';
import { createOwnedFiles } from '../library/encryption/owned-files';
import { configure } from '../library/storage';
import { standInStorage } from './secure-storage';

/** Encrypts a library like the program does while the keyring is open, for tests of code that reads or writes media. */
export function encryptLibrary({ folder, library }: { folder: string; library: string }) {
  const encryptedStorage = createEncryptedStorage({
    secureStorage: standInStorage('open'),
    userDataFolder: folder,
    libraryContext: () => ({ accountId: 'ann', folder: library }),
    olderMeetingFolders: () => [],
    listRecordings: async () => [],
    account: { signedInUserId: () => 'ann', adminFetch: () => Promise.reject(new Error('There is no service here.')) },
    onMigrationProgress: () => {},
    onRecovered: () => {},
  });
  encryptedStorage.init();
  const files = createOwnedFiles({
    encryptedStorage,
    libraryUserId: () => 'ann',
    accountHome: () => folder,
    libraryFolder: () => library,
  });
  configure({ copyPlainFile: files.copyPlainFile });
  return files;
}
