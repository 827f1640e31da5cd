import { codeOfSentence } from '../core/told-failures';
import { codeOf } from '../core/user-error';

const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:Error: )?/;

/** An error may pass through several processes, each of which adds a prefix. A prefix within the message stays. */
const MOST_PREFIXES = 4;

/** Returns the message for the user, without the prefixes that the bridge adds. */
export function cleanIpcError(message: string) {
  let sentence = message;
  for (let i = 0; i < MOST_PREFIXES; i += 1) sentence = sentence.replace(BRIDGE_PREFIX, '');
  return sentence.trim();
}

/** Returns the error's own message, or `fallback` if it has none. */
export function errorMessageOr(error: unknown, fallback: string) {
  const message = typeof error === 'string' ? error : (error as { message?: unknown } | null | undefined)?.message;
  return (typeof message === 'string' && cleanIpcError(message)) || fallback;
}

/** Returns the error's code. The bridge drops codes, so the code may have to be found by the message. */
export const failureCode = (error: unknown) => codeOf(error) ?? codeOfSentence(errorMessageOr(error, ''));

/**
 * Whether the user has cancelled the sign-in in the browser, which needs no message. Providers answer `access_denied`
 * if the user presses "Cancel" on their page.
 */
export const isSignInCancelled = (error: unknown) =>
  failureCode(error) === 'SIGN_IN_CANCELLED' || errorMessageOr(error, '') === 'access_denied';

/** Whether a newer sign-in has replaced this one, or the user has cancelled it. */
export const isSignInOver = (error: unknown) => failureCode(error) === 'SIGN_IN_SUPERSEDED' || isSignInCancelled(error);
