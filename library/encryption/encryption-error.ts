/** A failure of encrypted storage. Callers branch on `code`. */
export class EncryptionError extends Error {
  override readonly name = 'EncryptionError';
  /** For `ACCOUNT_MISMATCH`: the owner of the file, and the user who is signed in. */
  ownerId?: string;
  currentUserId?: string;

  constructor(
    readonly code: string,
    message: string,
    cause?: unknown,
  ) {
    super(message, cause === undefined ? undefined : { cause });
  }
}

export function errorMessageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

export const notSignedIn = () =>
  new EncryptionError('NOT_AUTHENTICATED', 'User not signed in. Sign in to access encrypted data.');

export const notInitialized = () => new EncryptionError('NOT_INITIALIZED', 'Encryption not initialized');
