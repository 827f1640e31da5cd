import type { Push } from '../../core/operation';
import type { libraryOperations } from '../../library/operations';
import type { CaptureSource, PlatformWindow, Rectangle } from '../../platform';
import type { captureOperations } from '../operations';
import type { RecorderConfig } from './recorder-messages';

type CaptureEvents = typeof captureOperations & Pick<typeof libraryOperations, 'onRecordingUpdated'>;
export type CapturePush = Push<CaptureEvents, PlatformWindow>;

/** The recorder's part of what the whole main process shares. */
export type RecorderState = {
  mainWindow: PlatformWindow | null;
  toolbarWindow: PlatformWindow | null;
  overlayWindow: PlatformWindow | null;
  captureFlashWindow: PlatformWindow | null;
  /** What the open recorder records; null when none is open. */
  activeRecorderConfig: RecorderConfig | null;
  /** The account's, which a capture needs as well. */
  appUnlocked: boolean;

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
