import type { PlatformWindow } from '../../platform';
import type { Neighbours } from '../neighbours';
import type { RunningCaptures } from '../running/running-captures';
import type { RecorderHotkeys } from './capture-hotkey';
import type { EscapeKey } from './escape-key';
import type { MeetingToolbar } from './meeting-toolbar';
import type { RecorderControlAction } from './recorder-messages';
import type { RecorderRelay } from './recorder-relay';
import type { CapturePush, RecorderState } from './recorder-state';
import type { RecorderStatus } from './recorder-status';
import type { RecordingBar } from './recording-bar';

type Outside = {
  state: RecorderState;
  bridge: { push: CapturePush };
  relay: RecorderRelay;
  running: Pick<RunningCaptures, 'findLiveSession' | 'persistLiveTiming'>;
  escapeKey: EscapeKey;
  bar: Pick<RecordingBar, 'placeOverlay' | 'clearScreen' | 'setRecordingBarVisible'>;
  meetingToolbar: Pick<MeetingToolbar, 'concealMeetingToolbarNow'>;
  hotkeys: () => RecorderHotkeys;
  updateTrayMenu: () => void;
  neighbours: Pick<Neighbours, 'refreshAdGuard' | 'meetingStopped'>;
};

export type RecorderReports = ReturnType<typeof createRecorderReports>;

/** What the program does when a recorder tells of itself, and when a window wants something of it. */
export function createRecorderReports(parts: Outside) {
  const { state, bridge, relay, running, escapeKey, bar, hotkeys, neighbours } = parts;

  function phaseIs(phase: string) {
    const wasRecording = hotkeys().isMediaRecording();
    state.recorderPhase = phase;
    neighbours.refreshAdGuard();
    escapeKey.syncCancelStartEscape(phase);
    // The card that says what went wrong lies on the bar's window.
    if (phase === 'error' && !state.recordingBarVisible && !state.activeRecorderConfig?.meeting) {
      bar.setRecordingBarVisible(true);
    }
    if ((phase === 'recording') === wasRecording) return;
    void hotkeys().applyGlobalHotkeys();
    // A cancel that was pressed a moment before the recording began.
    if (!wasRecording && hotkeys().captureHotkey.mediaStarted()) relay.requestRecorderStop('hotkey');
  }

  function pausedIs(paused: boolean) {
    state.recordingPaused = paused;
    parts.updateTrayMenu();
    neighbours.refreshAdGuard();
  }

  return {
    /** Windows hear it first, then the program takes over what it has to know. */
    recorderStatus(caller: PlatformWindow, given: RecorderStatus | undefined) {
      // The last words of a recorder that was closed concern nobody.
      if (caller !== state.toolbarWindow) return;
      const status = given ?? {};
      const { phase, paused, elapsed } = status;
      const previewOn = status.webcam === true && phase === 'recording';
      if (previewOn !== state.webcamPreviewOn) {
        state.webcamPreviewOn = previewOn;
        if (!state.drawModeOn) bar.placeOverlay();
      }
      relay.broadcastRecorderStatus(status);
      const isAboutToAsk = phase === 'boot' && state.activeRecorderConfig?.desktopAsks === true;
      bar.clearScreen(isAboutToAsk || (phase === 'preparing' && status.screenClear === true));
      if (typeof phase === 'string' && phase) phaseIs(phase);
      if (typeof paused === 'boolean') pausedIs(paused);
      if (typeof elapsed === 'number' && elapsed > 0) {
        running.persistLiveTiming({ liveMs: elapsed, durationMs: elapsed, event: 'status' });
      }
    },

    recorderControl(control: RecorderControlAction | undefined) {
      if (!control?.action) return;
      if (control.action !== 'stop') {
        bridge.push(state.toolbarWindow, 'onRecorderControl', control);
        return;
      }
      // Of a meeting that has not begun there is nothing to save, and nobody would report its end.
      if (!state.recordingLiveMeeting || running.findLiveSession()) {
        relay.broadcastRecorderStatus({ phase: 'saving', notice: 'Saving…' });
      }
      if (state.recordingLiveMeeting) neighbours.meetingStopped();
      parts.meetingToolbar.concealMeetingToolbarNow();
      relay.requestRecorderStop(control.source);
    },
  };
}
