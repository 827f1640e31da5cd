import type { CaptureIntent } from './capture-hotkey';
import type { CloseRecorder } from './close-recorder';
import { recordingTrayExtras } from './meeting-toolbar';
import type { RecorderRelay } from './recorder-relay';
import { type CapturePush, isBarVisible, isLive, isPaused, type RecorderState } from './recorder-state';
import type { RecordingBar } from './recording-bar';

type Outside = {
  state: RecorderState;
  bridge: { push: CapturePush };
  relay: Pick<RecorderRelay, 'requestRecorderStop' | 'sendRecorderControl'>;
  bar: Pick<RecordingBar, 'setRecordingBarVisible'>;
  closing: Pick<CloseRecorder, 'cancelUnstartedCapture'>;
  /** Whether a recorder is about to open its windows. */
  isOpening: () => boolean;
  /** The same, or it has opened them. */
  isUp: () => boolean;
  showMainWindow: () => void;
};

/** What shortcuts and tray do with a capture. */
export function createCaptureControls({
  state,
  bridge,
  relay,
  bar,
  closing,
  isOpening,
  isUp,
  showMainWindow,
}: Outside) {
  return {
    isOpening,
    isUp,
    sendRecorderControl: relay.sendRecorderControl,
    requestRecorderStop: relay.requestRecorderStop,
    setRecordingBarVisible: bar.setRecordingBarVisible,

    applyCaptureHotkeyAction(intent: CaptureIntent | null) {
      if (intent === 'stop' || (intent === 'cancel' && isPaused(state))) relay.requestRecorderStop('hotkey');
      else if (intent === 'cancel') void closing.cancelUnstartedCapture();
      else if (intent === 'start') {
        showMainWindow();
        if (state.appUnlocked) bridge.push(state.mainWindow, 'onTrayRecord');
      }
    },

    trayEntries: () =>
      recordingTrayExtras({
        live: isLive(state),
        concealed: state.recorder?.isConcealed === true,
        barVisible: isBarVisible(state),
        paused: isPaused(state),
      }),
  };
}
