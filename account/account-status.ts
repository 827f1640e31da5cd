/** What the windows know about the account. Plain data, used on both sides of the bridge. */

export type AgeStatus = 'unknown' | 'adult' | 'minor';

/** An account remembered on this computer. */
export type RememberedAccount = {
  userId: string;
  email: string;
  displayName: string;
  avatar: string;
  active: boolean;
};

export type AccountStatus = {
  signedIn: boolean;
  /** Whether there is an authentication service to sign in with. */
  configured: boolean;
  userId?: string;
  email?: string;
  displayName?: string;
  /** An https address, or empty. */
  avatar?: string;
  completedCaptures?: number;
  birthMonth?: number | null;
  birthYear?: number | null;
  ageStatus?: AgeStatus;
  /** The sign-in only lasts until the program ends, because the system has no secure place for it. */
  secretStorageError?: 'secret_storage_unavailable';
  /** With `secretStorageError`: there is a secure place, but it is locked. */
  keyringIsLocked?: boolean;
  /** A sentence for the user, for example because the status could not be found out or a second factor is missing. */
  error?: string;
  /** After a sign-up: the address must be confirmed before the first sign-in. */
  needsEmailConfirm?: boolean;
  accounts?: RememberedAccount[];
};

/**
 * Why the user should recover the key of their account on this computer. `keyNotHere`: the key here was made with
 * another keyring and opens nothing. `keyOnlyHere`: the account service has another key, so recordings that are made
 * here would be lost with this computer.
 */
export type RecoveryNeed = 'keyNotHere' | 'keyOnlyHere';

/** The status as windows get it, with what this computer adds. */
export type AccountView = AccountStatus & {
  /** Whether the user is signed in, or offline with a saved session. If not, the program only offers to sign in. */
  unlocked: boolean;
  /** The encrypted library found here belongs to this other account. */
  libraryMismatch: { ownerId: string } | null;
  needsRecovery?: RecoveryNeed | null;
  /** No browser could be opened for the sign-in that is waiting, so the user can copy this address into one. */
  signInAddress?: string;
};

export type SignUpDetails = { fullName?: string; birthMonth?: number | null; birthYear?: number | null };
