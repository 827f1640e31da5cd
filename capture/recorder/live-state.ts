import type { MeetingView } from '../../library/meeting-view';
import type { Notifications } from '../../platform';
import { notificationIconPath } from '../../platform/icons';
import type { CaptureIntent, RecorderHotkeys } from './capture-hotkey';
import type { DisplayAwake } from './display-awake';
import type { EscapeKey } from './escape-key';
import type { RecorderControl, StopSource } from './recorder-messages';
import type { CapturePush, RecorderState } from './recorder-state';
import type { RecorderStatus } from './recorder-status';

export type LiveStateParts = {
  state: RecorderState;
  bridge: { push: CapturePush };
  notifications: Pick<Notifications, 'show'>;
  displayAwake: Pick<DisplayAwake, 'start' | 'stop'>;
  escapeKey: EscapeKey;
  hotkeys: () => RecorderHotkeys;
  showMainWindow: () => void;
  /** Tells the main window what is live and whether the bar is shown. */
  syncMainRecorderUi: () => void;
  updateTrayMenu: () => void;
  refreshAdGuard: () => void;
  /** Runs the summaries that waited for the end of a recording. */
  drainAiQueue: () => Promise<unknown>;
  meetingStopped: () => void;
  /** Discards what a recorder that has not begun to record has made so far, and closes it. */
  cancelUnstartedCapture: () => unknown;
  /** The running capture, if it is a meeting or a screen capture. */
  findLiveSession: () => object | null;
  publishLiveTranscripts: () => void;
  notifyMeetingUpdated: (meeting: MeetingView) => void;
  sendRecorderControl: (...control: RecorderControl) => void;
  requestRecorderStop: (source: StopSource) => void;
  broadcastRecorderStatus: (status: RecorderStatus) => void;
  closeRecorderWindows: () => void;
};

export type LiveState = ReturnType<typeof createLiveState>;

const STARTING = ['countdown', 'preparing'];

/** What the rest of the program knows of the running capture, and what the user's controls outside of it do. */
export function createLiveState(parts: LiveStateParts) {
  const { state, bridge, escapeKey, hotkeys } = parts;

  /** The recorder's windows are up, or gone. */
  function setRecordingLive(on: boolean, { video = true, meeting = false } = {}) {
    if (!on && state.recordingLiveMeeting) parts.meetingStopped();
    state.recordingLive = on;
    state.recordingLiveVideo = on && video;
    state.recordingLiveMeeting = on && meeting;
    state.recordingPaused = false;
    if (on) parts.displayAwake.start();
    else {
      state.recorderPhase = '';
      state.recordingBarVisible = true;
      hotkeys().captureHotkey.reset();
      parts.displayAwake.stop();
      parts.drainAiQueue().catch((error) => console.error('tavlo: ai queue', error));
    }
    parts.syncMainRecorderUi();
    void hotkeys().applyGlobalHotkeys();
    parts.updateTrayMenu();
    parts.refreshAdGuard();
    // A cancel that was pressed while the windows were opening.
    if (on) applyCaptureHotkeyAction(hotkeys().captureHotkey.windowsOpened());
  }

  function applyCaptureHotkeyAction(intent: CaptureIntent | null) {
    if (intent === 'stop' || (intent === 'cancel' && state.recordingPaused)) parts.requestRecorderStop('hotkey');
    else if (intent === 'cancel') void parts.cancelUnstartedCapture();
    else if (intent === 'start') {
      state.cancelNoticeShown = false;
      parts.showMainWindow();
      if (state.appUnlocked) bridge.push(state.mainWindow, 'onTrayRecord');
    }
  }

  function notifyRecordingCancelled() {
    if (state.cancelNoticeShown) return;
    state.cancelNoticeShown = true;
    try {
      parts.notifications.show({ title: 'Tavlo', body: 'Recording cancelled', iconPath: notificationIconPath() });
    } catch {
      // The windows are gone, which says it too.
    }
  }

  function stopCaptureFromTray() {
    parts.requestRecorderStop('tray');
  }

  const isStarting = () => STARTING.includes(state.recorderPhase);

  /** Escape calls a countdown off. A meeting has no use for it, and would keep the key from every other program. */
  function syncCancelStartEscape(phase: string) {
    if (STARTING.includes(phase) && !state.activeRecorderConfig?.meeting) {
      void escapeKey.take('cancel-start', () => {
        if (isStarting()) parts.sendRecorderControl('cancel-start');
      });
    } else escapeKey.release('cancel-start');
  }

  function armDrawEscape(on: boolean) {
    if (on) void escapeKey.take('end-drawing', () => parts.sendRecorderControl('draw', { on: false }));
    else escapeKey.release('end-drawing');
  }

  /** The recorder of a meeting is through with it. */
  function meetingDone(meeting: MeetingView | null): true {
    if (parts.findLiveSession()) {
      // A newer capture has the windows; this one only finished late.
      if (meeting) parts.notifyMeetingUpdated(meeting);
      return true;
    }
    parts.publishLiveTranscripts();
    if (meeting?.processing_status === 'processing') {
      parts.broadcastRecorderStatus({
        phase: 'transcribing',
        notice: 'Enhancing transcript from recording…',
        meetingId: meeting.id,
        title: meeting.title,
      });
    }
    parts.closeRecorderWindows();
    bridge.push(state.mainWindow, 'onMeetingFinished', meeting);
    return true;
  }

  return {
    setRecordingLive,
    applyCaptureHotkeyAction,
    notifyRecordingCancelled,
    stopCaptureFromTray,
    syncCancelStartEscape,
    armDrawEscape,
    meetingDone,
  };
}
