import type { AccountView } from '../../account/account-status';
import type { Change, MainWindowState } from './main-window-state';

/** An account status from a request or a push. Some only contain what has changed. */
type AccountNews = Partial<AccountView> & { signedIn: boolean };

/** Merges a new status into the previous one. If it doesn't mention the lock or the library, these stay the same. */
function mergeAccountStatus(previous: AccountView | null, next: AccountNews): AccountView {
  return {
    ...previous,
    ...next,
    configured: next.configured ?? previous?.configured ?? false,
    unlocked: next.signedIn || (next.unlocked ?? previous?.unlocked ?? false),
    // A complete status leaves out a keyring that works, and an error that is over.
    secretStorageError: next.configured === undefined ? previous?.secretStorageError : next.secretStorageError,
    error: next.configured === undefined ? previous?.error : next.error,
    libraryMismatch: next.libraryMismatch === undefined ? (previous?.libraryMismatch ?? null) : next.libraryMismatch,
  };
}

type FirstScreen = 'nothing' | 'library-mismatch' | 'sign-in' | 'application';

export function firstScreen(account: AccountView | null): FirstScreen {
  if (!account) return 'nothing';
  if (account.libraryMismatch) return 'library-mismatch';
  return account.unlocked ? 'application' : 'sign-in';
}

/** Closes everything that the previous user had open, so that the next one doesn't see it. */
const withoutFormerAccount = (state: MainWindowState): Change => ({
  query: '',
  openRecording: null,
  latestRecordingViews: {},
  openMeeting: null,
  pendingKeep: [],
  processing: null,
  stepPercent: null,
  held: null,
  captureNews: null,
  capture: state.capture && { ...state.capture, transcript: '', notes: '', shots: [], notice: '' },
  dialog: null,
  askOpen: false,
  tourSpot: null,
  localSaveNotice: null,
  recoveryDismissed: false,
  // The user has just switched accounts in the settings, and stays there.
  page: state.page === 'settings' ? 'settings' : 'library',
});

function accountApplied(state: MainWindowState, account: AccountView, named?: string): Change {
  const userId = named || state.userId;
  return {
    ...(state.userId && userId !== state.userId ? withoutFormerAccount(state) : {}),
    account,
    userId,
  };
}

/** Applies a status from any source except the settings page. */
export const accountStatusArrived = (state: MainWindowState, status: AccountNews): Change =>
  accountApplied(state, mergeAccountStatus(state.account, status), status.userId);

/** Applies a status from the settings page. It is always complete, so a sign-out there takes effect at once. */
export const accountReplaced = (state: MainWindowState, status: AccountView): Change =>
  accountApplied(state, status, status.userId);

/** Leaves the settings when a sign-in begins. The previous user signed out there, but the next one wants recordings. */
export const signInBegins = ({ page }: MainWindowState): Change => (page === 'settings' ? { page: 'library' } : {});

/** Whether to warn that the system stores no secrets, so that the sign-in only lasts until the program ends. */
export const showKeyringNotice = ({ account, keyringDismissed }: MainWindowState) =>
  Boolean(account?.signedIn) && !keyringDismissed && account?.secretStorageError === 'secret_storage_unavailable';

/** Returns the message about the recovery of keys. The settings page has its own, next to the recovery. */
export const recoveryNotice = ({ account, recoveryDismissed, page }: MainWindowState) =>
  recoveryDismissed || page === 'settings' ? null : account?.needsRecovery;
