type Accounts = {
  /** The account whose files are in use. */
  boundAccountId: () => string;
  /** The user for whom the account service answers; empty until a session is in memory. */
  signedInUserId: () => string;
};

/**
 * Call this before a request. The function that it returns tells whether the answer still belongs to the bound account.
 * At startup, the session is only read with the first request, so an account that isn't signed in yet counts as the
 * bound one.
 */
export function sameAccount({ boundAccountId, signedInUserId }: Accounts): () => boolean {
  const account = boundAccountId();
  return () => boundAccountId() === account && (signedInUserId() || account) === account;
}
