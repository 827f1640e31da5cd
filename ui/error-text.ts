import { codeOfSentence } from '../core/told-failures';
import { codeOf } from '../core/user-error';

const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:Error: )?/;

/** A request may have passed several hands, each adding its prefix; a message that only quotes one keeps it. */
const MOST_PREFIXES = 4;

/** The sentence for the user, without what the bridge puts before it. */
export function cleanIpcError(message: string) {
  let sentence = message;
  for (let i = 0; i < MOST_PREFIXES; i += 1) sentence = sentence.replace(BRIDGE_PREFIX, '');
  return sentence.trim();
}

/** What went wrong in the failure's own words, else in the given ones. */
export function errorMessageOr(error: unknown, fallback: string) {
  const message = typeof error === 'string' ? error : (error as { message?: unknown } | null | undefined)?.message;
  return (typeof message === 'string' && cleanIpcError(message)) || fallback;
}

/** What to branch on, also of an error that has lost its code on the bridge. */
export const failureCode = (error: unknown) => codeOf(error) ?? codeOfSentence(errorMessageOr(error, ''));

/**
 * The user gave the browser sign-in up; nobody needs to be told. `access_denied` is what a provider says when somebody
 * has pressed "Cancel" on its page.
 */
export const isSignInCancelled = (error: unknown) =>
  failureCode(error) === 'SIGN_IN_CANCELLED' || errorMessageOr(error, '') === 'access_denied';

/** A newer sign-in has taken its place, or the user has given it up. */
export const isSignInOver = (error: unknown) => failureCode(error) === 'SIGN_IN_SUPERSEDED' || isSignInCancelled(error);
