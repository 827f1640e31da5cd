import type { AccountState } from '../account/account-state';
import type { RecorderState } from '../capture/recorder/recorder-state';

/**
 * What the whole main process shares. Everything runs on one event loop, so the fields need no locks. Each field is
 * written in one folder only, except for the tokens: `account/` reads them from the disk, and `meetings/` and
 * `sharing/` replace them when they change.
 */
export type AppState = AccountState &
  RecorderState & {
    /** A quit or restart is under way: closing the main window really closes it. */
    quitting: boolean;
    /** Tavlo was started hidden at login, so the first main window stays hidden. */
    suppressInitialShow: boolean;
  };

export function createAppState(): AppState {
  return {
    quitting: false,
    suppressInitialShow: false,
    databaseReady: false,
    mainWindow: null,
    recorder: null,
    overlayWindow: null,
    appUnlocked: false,
    libraryMismatch: null,
    slackToken: '',
    slackUserToken: '',
    slackRenewal: null,
    googleTokens: null,
    outlookTokens: null,
    teamsTokens: null,
    overlayBarBounds: null,
    overlayFilled: false,
    webcamPreviewOn: false,
    drawingsShown: false,
    cancelNoticeShown: false,
    drawModeOn: false,
    selectedSourceId: null,
    selectedDisplayId: '',
    systemAudio: true,
    captureGrant: null,
  };
}
