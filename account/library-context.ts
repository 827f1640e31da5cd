import { userError } from '../core/user-error';

/** Where a long job began: its account, that account's library folder, and the catalogue that was open. */
export type LibraryContext = { accountId: string; folder: string; generation: number };

type Account = Pick<LibraryContext, 'accountId'>;

/**
 * For long jobs, before each write: false when another account is bound by now. The job then writes nothing, removes
 * what it has made so far, keeps its source and its job record, and ends quietly. Otherwise it goes on in the folder
 * of its context, even when the library has moved.
 */
export function stillBound(libraryContext: () => Account, began: Account): boolean {
  return libraryContext().accountId === began.accountId;
}

/** How work ends that belongs to another account than the one in use by now. */
export const accountChanged = () =>
  userError('ACCOUNT_CHANGED', 'The signed-in account has changed. Please try again.');

/** Ends the work in that way where another account is bound by now. */
export function requireBound(libraryContext: () => Account, began: Account): void {
  if (!stillBound(libraryContext, began)) throw accountChanged();
}
