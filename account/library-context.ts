import { userError } from '../core/user-error';

/** What was in use when a long job began: the account, its library folder, and the catalogue. */
export type LibraryContext = { accountId: string; folder: string; generation: number };

type Account = Pick<LibraryContext, 'accountId'>;

/**
 * Whether the account for which a long job began is still bound. Jobs check this before each write. If it isn't, the
 * job writes nothing more, removes what it has made so far, keeps its source and its job record, and ends without an
 * error. Otherwise it continues in the folder of its context, even if the library has moved.
 */
export function isAccountUnchanged(libraryContext: () => Account, began: Account): boolean {
  return libraryContext().accountId === began.accountId;
}

/** The error for work that belongs to another account than the one in use now. */
export const accountChangedError = () =>
  userError('ACCOUNT_CHANGED', 'The signed-in account has changed. Please try again.');

/** Throws that error if another account is bound now. */
export function requireUnchangedAccount(libraryContext: () => Account, began: Account): void {
  if (!isAccountUnchanged(libraryContext, began)) throw accountChangedError();
}
