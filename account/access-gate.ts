/** Decides whether the program may be used, and what it says when it may not. */

export const SIGN_IN_REQUIRED = 'Sign in to use Tavlo.';

/** A status that could not be found out locks nobody out who was signed in before. */
export function isUnlocked(status: { signedIn: boolean; error?: string }, hasCachedSession: boolean): boolean {
  return status.signedIn || (Boolean(status.error) && hasCachedSession);
}
