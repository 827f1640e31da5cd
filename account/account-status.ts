/** What the windows know of the account. Plain data, shared by both sides of the bridge. */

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
  /** The sign-in lasts for this run only: the system offers no place to keep it. */
  secretStorageError?: 'secret_storage_unavailable';
  /** With such an error: there is a place, but it is locked. */
  keyringIsLocked?: boolean;
  /** A sentence for the user: the status could not be found out, or a second factor is missing. */
  error?: string;
  /** After a sign-up: the address must be confirmed before the first sign-in. */
  needsEmailConfirm?: boolean;
  accounts?: RememberedAccount[];
};

/**
 * Why the user should recover the key of their account on this computer. The one here was made with another keyring and
 * opens nothing, or the account service keeps another one, and what is recorded here is lost with this computer.
 */
export type RecoveryNeed = 'keyNotHere' | 'keyOnlyHere';

/** The status as it leaves the main process, with what this computer adds to it. */
export type AccountView = AccountStatus & {
  /** Signed in, or offline with a saved session; locked, the program offers only sign-in. */
  unlocked: boolean;
  /** The encrypted library found here belongs to this other account. */
  libraryMismatch: { ownerId: string } | null;
  needsRecovery?: RecoveryNeed | null;
  /** A sign-in waits, and no browser could be opened for it: the user can copy this address into one. */
  signInAddress?: string;
};

export type SignUpDetails = { fullName?: string; birthMonth?: number | null; birthYear?: number | null };
