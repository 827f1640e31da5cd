import type { SpeechPriority } from '../../speech/speech-priority';
import type { Neighbours } from '../neighbours';
import type { RecorderHotkeys } from './capture-hotkey';
import type { DisplayAwake } from './display-awake';

type Outside = {
  displayAwake: Pick<DisplayAwake, 'start' | 'stop'>;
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
export function createRecorderPresence({ displayAwake, hotkeys, priority, neighbours, ...tell }: Outside) {
  let endCapture = () => {};

  function tellOfRecorder() {
    tell.syncMainRecorderUi();
    void hotkeys().applyGlobalHotkeys();
    tell.updateTrayMenu();
  }

  return {
    recorderIsUp() {
      endCapture();
      endCapture = priority.captureBegins();
      displayAwake.start();
      neighbours.recorderHasOpened();
      tellOfRecorder();
    },
    recorderIsGone() {
      endCapture();
      displayAwake.stop();
      hotkeys().captureHotkey.reset();
      tellOfRecorder();
    },
  };
}
