import type { Captures } from '../capture/captures';
import type { Platform } from '../platform';
import * as forceQuit from '../platform/force-quit';
import type { AppState } from './app-state';
import type { GlobalHotkeys } from './global-hotkeys';
import { type TrayAction, trayMenu } from './tray-menu';

type Parts = {
  platform: Pick<Platform, 'name' | 'createTray'>;
  state: Pick<AppState, 'appUnlocked'>;
  hotkeys: Pick<GlobalHotkeys, 'hotkeyAccel' | 'togglePauseResume' | 'requestQuickCapture'>;
  recorder: Captures['controls'];
  showMainWindow: () => void;
  quit: () => unknown;
};

/** The icon in the panel, with a menu that follows what is going on. */
export function createTrayKeeper({ platform, state, hotkeys, recorder, showMainWindow, quit }: Parts) {
  let tray: ReturnType<Platform['createTray']> | null = null;

  const actions: Record<TrayAction, () => unknown> = {
    open: showMainWindow,
    'show-bar': () => {
      recorder.setRecordingBarVisible(true);
      showMainWindow();
    },
    pause: () => hotkeys.togglePauseResume(),
    stop: () => recorder.requestRecorderStop('tray'),
    record: () => hotkeys.requestQuickCapture(),
    quit,
    'force-quit': () => forceQuit.killTree(process.pid),
  };

  let shown = '';
  /** Call this after anything that the menu shows may have changed. */
  function refreshMenu() {
    if (!tray) return;
    const situation = {
      platform: platform.name,
      mayRecord: state.appUnlocked && !recorder.isUp(),
      recordingEntries: recorder.trayEntries(),
      chordFor: hotkeys.hotkeyAccel,
    };
    const menu = trayMenu(situation, (action) => actions[action]());
    // The recorder reports its status several times a second, and the desktop draws the menu again each time it is set.
    const text = JSON.stringify(menu);
    if (text !== shown) tray.setMenu(menu);
    shown = text;
  }

  return {
    create(iconPath: string) {
      tray = platform.createTray({ iconPath, tooltip: 'Tavlo', onClick: showMainWindow });
      refreshMenu();
    },
    refreshMenu,
    isShown: () => tray?.shown() ?? false,
  };
}
