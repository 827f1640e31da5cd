import type { PlatformWindow } from '../../platform';
import type { CaptureSession } from '../running/running-capture';
import type { TimingReport } from '../running/screen-staging';
import type { RecorderHotkeys } from './capture-hotkey';
import { writeRecorderLog } from './recorder-log';
import type { RecorderControl, RecorderControlAction, StopSource } from './recorder-messages';
import type { CapturePush, RecorderState } from './recorder-state';
import type { RecorderStatus } from './recorder-status';

const MOST_LEVELS = 16;
const STOP_SOURCES: readonly string[] = ['tray', 'hotkey', 'queued', 'overlay'] satisfies StopSource[];

export const stopSourceOf = (source: unknown): StopSource =>
  STOP_SOURCES.includes(String(source)) ? (source as StopSource) : 'overlay';

/** What the overlay can draw, whatever came. */
export function voiceLevels(given: unknown): number[] {
  if (!Array.isArray(given)) return [];
  return given.slice(0, MOST_LEVELS).map((value) => {
    const level = Number(value);
    return Number.isFinite(level) ? Math.min(1, Math.max(0, level)) : 0;
  });
}

export type RecorderRelayParts = {
  state: RecorderState;
  bridge: { push: CapturePush };
  hotkeys: () => RecorderHotkeys;
  /** The running capture, if it is a meeting or a screen capture. */
  findLiveSession: () => { session: Pick<CaptureSession, 'meeting' | 'paused'> } | null;
  persistLiveTiming: (report: TimingReport) => void;
  updateTrayMenu: () => void;
  refreshAdGuard: () => void;
  meetingStopped: () => void;
  syncCancelStartEscape: (phase: string) => void;
  applyCaptureHotkeyAction: (intent: ReturnType<RecorderHotkeys['captureHotkey']['mediaStarted']>) => void;
  placeOverlay: () => void;
  clearScreen: (on: boolean) => void;
  showRecordingBar: () => void;
  concealMeetingToolbar: () => unknown;
};

export type RecorderRelay = ReturnType<typeof createRecorderRelay>;

/** The windows of a capture never talk to each other: everything they say goes through here. */
export function createRecorderRelay(parts: RecorderRelayParts) {
  const { state, bridge, hotkeys } = parts;
  let mirror = { of: null as PlatformWindow | null, watched: true };

  function broadcastRecorderStatus(status: RecorderStatus) {
    for (const window of [state.overlayWindow, state.toolbarWindow, state.mainWindow]) {
      bridge.push(window, 'onRecorderStatus', status);
    }
  }

  function sendRecorderControl(...[action, payload]: RecorderControl) {
    bridge.push(state.toolbarWindow, 'onRecorderControl', { action, ...payload } as RecorderControlAction);
  }

  function requestRecorderStop(source: unknown) {
    const from = stopSourceOf(source);
    writeRecorderLog(console, 'stop-request', { source: from, phase: 'ipc', sinceStopMs: 0 });
    sendRecorderControl('stop', { source: from });
  }

  function takePhase(phase: string) {
    const wasRecording = hotkeys().isMediaRecording();
    state.recorderPhase = phase;
    parts.refreshAdGuard();
    parts.syncCancelStartEscape(phase);
    // The card that says what went wrong lies on the bar's window.
    if (phase === 'error' && !state.recordingBarVisible && !state.activeRecorderConfig?.meeting)
      parts.showRecordingBar();
    if ((phase === 'recording') === wasRecording) return;
    void hotkeys().applyGlobalHotkeys();
    if (!wasRecording) parts.applyCaptureHotkeyAction(hotkeys().captureHotkey.mediaStarted());
  }

  function takePaused(paused: boolean) {
    state.recordingPaused = paused;
    const { session } = parts.findLiveSession() ?? {};
    if (session?.meeting) session.paused = paused;
    parts.updateTrayMenu();
    parts.refreshAdGuard();
  }

  /** A recorder tells of itself. Windows hear it first, then the program takes over what it has to know. */
  function recorderStatus(caller: PlatformWindow, given: RecorderStatus | undefined) {
    // The last words of a recorder that was closed concern nobody.
    if (caller !== state.toolbarWindow) return;
    const status = given ?? {};
    const { phase, paused, elapsed } = status;
    const previewOn = status.webcam === true && phase === 'recording';
    if (previewOn !== state.webcamPreviewOn) {
      state.webcamPreviewOn = previewOn;
      if (!state.drawModeOn) parts.placeOverlay();
    }
    broadcastRecorderStatus(status);
    parts.clearScreen(phase === 'preparing' && status.screenClear === true);
    if (typeof phase === 'string' && phase) takePhase(phase);
    if (typeof paused === 'boolean') takePaused(paused);
    if (typeof elapsed === 'number' && elapsed > 0) {
      parts.persistLiveTiming({ liveMs: elapsed, durationMs: elapsed, event: 'status' });
    }
  }

  function recorderControl(control: RecorderControlAction | undefined) {
    if (!control?.action) return;
    if (control.action !== 'stop') {
      bridge.push(state.toolbarWindow, 'onRecorderControl', control);
      return;
    }
    broadcastRecorderStatus({ phase: 'saving', notice: 'Saving…' });
    if (state.recordingLiveMeeting) parts.meetingStopped();
    parts.concealMeetingToolbar();
    requestRecorderStop(control.source);
  }

  /** A picture that nobody sees is not worth its way, nor the work of making it: the recorder is told. */
  function mirrorFrame(picture: string) {
    const { mainWindow: window, toolbarWindow, recordingLive } = state;
    const isShown = window && !window.isDestroyed() && window.isVisible() && !window.isMinimized();
    const watched = Boolean(recordingLive && isShown);
    if (mirror.of !== toolbarWindow || mirror.watched !== watched) {
      mirror = { of: toolbarWindow, watched };
      bridge.push(toolbarWindow, 'onMirrorWatched', watched);
    }
    if (watched) bridge.push(window, 'onMirrorFrame', picture);
  }

  return {
    broadcastRecorderStatus,
    sendRecorderControl,
    requestRecorderStop,
    recorderStatus,
    recorderControl,
    mirrorFrame,
    publishVoiceLevels: (levels: unknown) => bridge.push(state.overlayWindow, 'onVoiceLevels', voiceLevels(levels)),
    webcamPreview: (picture: string) => bridge.push(state.overlayWindow, 'onWebcamPreview', picture),
    sendTranscribeProgress(percent: number | null) {
      for (const window of [state.mainWindow, state.toolbarWindow, state.overlayWindow]) {
        bridge.push(window, 'onTranscribeProgress', percent);
      }
    },
    /** After sleep or a locked screen the recorder looks whether it still has a picture. */
    displayWake() {
      try {
        bridge.push(state.toolbarWindow, 'onDisplayWake');
      } catch (error) {
        console.warn('tavlo: display-wake', error);
      }
    },
  };
}
