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
  /** Holds back what else is transcribed. */
  priority: Pick<SpeechPriority, 'captureBegins'>;
  neighbours: Pick<Neighbours, 'recorderHasOpened'>;
};

export type RecorderPresence = ReturnType<typeof createRecorderPresence>;

/** Tells the whole program that a recorder's windows are up, or gone. */
export function createRecorderPresence({ displayAwake, keepAwake, hotkeys, priority, neighbours, ...tell }: Outside) {
  let endCapture = () => {};
  let maySleep = () => {};

  function tellOfRecorder() {
    tell.syncMainRecorderUi();
    void hotkeys().applyGlobalHotkeys();
    tell.updateTrayMenu();
  }

  return {
    /** Whoever forgets a recording of mere sound must not leave an open computer behind. */
    recorderIsUp(hasPicture: boolean) {
      endCapture();
      endCapture = priority.captureBegins();
      maySleep();
      if (hasPicture) displayAwake.start();
      else maySleep = keepAwake('Recording');
      neighbours.recorderHasOpened();
      tellOfRecorder();
    },
    recorderIsGone() {
      endCapture();
      maySleep();
      displayAwake.stop();
      hotkeys().captureHotkey.reset();
      tellOfRecorder();
    },
  };
}
