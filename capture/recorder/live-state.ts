import type { SpeechPriority } from '../../speech/speech-priority';
import type { Neighbours } from '../neighbours';
import type { RecorderHotkeys } from './capture-hotkey';
import type { DisplayAwake } from './display-awake';
import type { RecorderState } from './recorder-state';

type Outside = {
  state: RecorderState;
  displayAwake: Pick<DisplayAwake, 'start' | 'stop'>;
  hotkeys: () => RecorderHotkeys;
  /** Tells the main window what is live and whether the bar is shown. */
  syncMainRecorderUi: () => void;
  updateTrayMenu: () => void;
  /** Holds back what else is transcribed. */
  priority: Pick<SpeechPriority, 'beginLive'>;
  neighbours: Pick<Neighbours, 'refreshAdGuard' | 'drainAiQueue' | 'meetingStopped'>;
};

export type SetRecordingLive = ReturnType<typeof createLiveState>;

/** Tells the whole program that a recorder's windows are up, or gone. */
export function createLiveState({ state, displayAwake, hotkeys, priority, neighbours, ...tell }: Outside) {
  let endLive = () => {};
  return function setRecordingLive(on: boolean, { video = true, meeting = false } = {}) {
    if (!on && state.recordingLiveMeeting) neighbours.meetingStopped();
    state.recordingLive = on;
    state.recordingLiveVideo = on && video;
    state.recordingLiveMeeting = on && meeting;
    state.recordingPaused = false;
    endLive();
    if (on) endLive = priority.beginLive();
    if (on) displayAwake.start();
    else {
      state.recorderPhase = '';
      state.recordingBarVisible = true;
      hotkeys().captureHotkey.reset();
      displayAwake.stop();
      neighbours.drainAiQueue().catch((error) => console.error('tavlo: ai queue', error));
    }
    tell.syncMainRecorderUi();
    void hotkeys().applyGlobalHotkeys();
    tell.updateTrayMenu();
    neighbours.refreshAdGuard();
  };
}
