import type { RecorderConfig } from '../capture/recorder-messages';
import type { CaptureSource, PlatformWindow, Rectangle } from '../platform';

/** What a provider gave for access to the user's account there. */
export type OAuthTokens = {
  accessToken: string;
  refreshToken: string;
  /** Milliseconds since the epoch. */
  expiresAt: number;
  email: string;
};

/** The connections of the account that is signed in. */
export type AccountTokens = {
  slackToken: string;
  slackUserToken: string;
  googleTokens: OAuthTokens | null;
  outlookTokens: OAuthTokens | null;
  teamsTokens: OAuthTokens | null;
};

/**
 * What the whole main process shares. Everything runs on one event loop, so the fields need no locks; each has one
 * subsystem that writes it.
 */
export type AppState = AccountTokens & {
  /** A quit or restart is under way: closing the main window really closes it. */
  quitting: boolean;
  /** Started hidden at login: the first main window waits for the tray. */
  suppressInitialShow: boolean;
  databaseReady: boolean;

  mainWindow: PlatformWindow | null;
  toolbarWindow: PlatformWindow | null;
  overlayWindow: PlatformWindow | null;
  captureFlashWindow: PlatformWindow | null;
  /** What the open recorder records; null when none is open. */
  activeRecorderConfig: RecorderConfig | null;

  /** Signed in, or offline with a saved session. Locked, the program offers only sign-in. */
  appUnlocked: boolean;
  libraryMismatch: { ownerId: string; currentUserId: string } | null;

  meetingToolbarConcealed: boolean;
  recordingBarVisible: boolean;
  overlayBarBounds: Rectangle | null;
  overlayFilled: boolean;
  webcamPreviewOn: boolean;
  recordingLive: boolean;
  recordingLiveVideo: boolean;
  recordingLiveMeeting: boolean;
  recordingPaused: boolean;
  recorderPhase: string;
  cancelNoticeShown: boolean;
  cancelStartEscapeArmed: boolean;
  drawModeOn: boolean;
  selectedSourceId: string | null;
  selectedDisplayId: string;
  systemAudio: boolean;
  captureGrant: CaptureSource | null;
};

export function createAppState(): AppState {
  return {
    quitting: false,
    suppressInitialShow: false,
    databaseReady: false,
    mainWindow: null,
    toolbarWindow: null,
    overlayWindow: null,
    captureFlashWindow: null,
    activeRecorderConfig: null,
    appUnlocked: false,
    libraryMismatch: null,
    slackToken: '',
    slackUserToken: '',
    googleTokens: null,
    outlookTokens: null,
    teamsTokens: null,
    meetingToolbarConcealed: false,
    recordingBarVisible: true,
    overlayBarBounds: null,
    overlayFilled: false,
    webcamPreviewOn: false,
    recordingLive: false,
    recordingLiveVideo: true,
    recordingLiveMeeting: false,
    recordingPaused: false,
    recorderPhase: '',
    cancelNoticeShown: false,
    cancelStartEscapeArmed: false,
    drawModeOn: false,
    selectedSourceId: null,
    selectedDisplayId: '',
    systemAudio: true,
    captureGrant: null,
  };
}
