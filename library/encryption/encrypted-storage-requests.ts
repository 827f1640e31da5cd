import type { Account } from '../../account/account';
import type { RequestHandlers } from '../../core/operation';
import { userError } from '../../core/user-error';
import type { libraryOperations } from '../operations';
import type { EncryptedStorage } from './encrypted-storage';

type Parts = { encryptedStorage: EncryptedStorage; account: Pick<Account, 'signedInUserId' | 'status'> };

export function encryptedStorageRequests({ encryptedStorage, account }: Parts) {
  async function signedInUser(): Promise<string> {
    // Asking for the status restores a saved session that no request has needed yet.
    const userId = account.signedInUserId() || (await account.status()).userId;
    if (!userId) throw userError('SIGNED_OUT', 'Not signed in');
    return userId;
  }

  return {
    encryptedStorageStatus: encryptedStorage.status,
    encryptedStorageStartMigration: () => encryptedStorage.startMigration(),
    encryptedStorageSetupRecovery: async () => encryptedStorage.setupRecovery(await signedInUser()),
    encryptedStorageCheckRecovery: encryptedStorage.checkRecoveryAvailable,
    encryptedStorageInitiateRecovery: async () => encryptedStorage.initiateRecovery(await signedInUser()),
    encryptedStorageCompleteRecovery: async (verificationId, code) =>
      encryptedStorage.completeRecovery(await signedInUser(), verificationId, code),
  } satisfies RequestHandlers<typeof libraryOperations>;
}
