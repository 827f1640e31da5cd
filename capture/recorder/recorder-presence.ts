import type { Power } from '../../platform';
import type { SpeechPriority } from '../../speech/speech-priority';
import type { Neighbours } from '../neighbours';
import type { RecorderHotkeys } from './capture-hotkey';
import type { DisplayAwake } from './display-awake';

type Outside = {
  displayAwake: Pick<DisplayAwake, 'start' | 'stop'>;
  keepAwake: Power['keepAwake'];
  hotkeys: () => RecorderHotkeys;
  /** Tells the main window what runs and whether the bar is shown. */
  syncMainRecorderUi: () => void;
  updateTrayMenu: () => void;
  /** Makes transcriptions and on-device AI give way to the recorder. */
  priority: Pick<SpeechPriority, 'captureBegins'>;
  neighbours: Pick<Neighbours, 'recorderHasOpened'>;
};

export type RecorderPresence = ReturnType<typeof createRecorderPresence>;

/** Tells the rest of the program when a recorder's windows have opened or closed. */
export function createRecorderPresence({ displayAwake, keepAwake, hotkeys, priority, neighbours, ...tell }: Outside) {
  let endCapture = () => {};
  let maySleep = () => {};

  function tellOfRecorder() {
    tell.syncMainRecorderUi();
    void hotkeys().applyGlobalHotkeys();
    tell.updateTrayMenu();
  }

  return {
    /**
     * Also keeps the computer awake until the recorder closes. The screen only stays on if it is recorded, because a
     * forgotten recording of sound must not keep it on and unlocked.
     */
    recorderHasOpened(hasPicture: boolean) {
      endCapture();
      endCapture = priority.captureBegins();
      maySleep();
      if (hasPicture) displayAwake.start();
      else maySleep = keepAwake('Recording');
      neighbours.recorderHasOpened();
      tellOfRecorder();
    },
    recorderHasClosed() {
      endCapture();
      maySleep();
      displayAwake.stop();
      hotkeys().captureHotkey.reset();
      tellOfRecorder();
    },
  };
}
