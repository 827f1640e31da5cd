type Accounts = {
  /** Whose files are in use. */
  boundAccountId: () => string;
  /** Whose answers the account service gives; empty until a session is in memory. */
  signedInUserId: () => string;
};

/**
 * Answers whether what was asked for now still belongs to the bound account after a wait. At start the session is
 * only read with the first request, so an account not yet signed in counts as the bound one.
 */
export function sameAccount({ boundAccountId, signedInUserId }: Accounts): () => boolean {
  const account = boundAccountId();
  return () => boundAccountId() === account && (signedInUserId() || account) === account;
}
