import type { Displays, Origin, PlatformWindow, Windows } from '../../platform';
import type { RecorderState } from './recorder-state';
import { displayOf } from './recording-bar';

const FLASH_MS = 320;
const FLASH_PATH = '/capture-flash';

type Outside = {
  state: Pick<RecorderState, 'selectedDisplayId'>;
  windows: Pick<Windows, 'open'>;
  displays: Pick<Displays, 'all' | 'primary'>;
  origin: Pick<Origin, 'serve'>;
  hideFromCapture: (window: PlatformWindow, on: boolean) => void;
};

/** Flashes the edges of the captured display to show that a screenshot of it was taken. */
export function createCaptureFlash({ state, windows, displays, origin, hideFromCapture }: Outside) {
  let shown: PlatformWindow | null = null;
  origin.serve(FLASH_PATH, async () => ({
    status: 200,
    headers: { 'Content-Type': 'text/html; charset=utf-8' },
    body: FLASH_PAGE,
  }));

  return function flashCaptureEdges() {
    shown?.destroy();
    const { bounds } = displayOf(displays, state.selectedDisplayId);
    const window = windows.open({
      page: FLASH_PATH,
      title: 'Tavlo',
      bridge: 'none',
      frameless: true,
      resizable: false,
      listed: false,
      visible: false,
      transparent: true,
      floating: 'screen-saver',
      position: bounds,
      size: bounds,
      focusable: false,
      background: '#FFFFFF',
    });
    window.show({ focus: false });
    shown = window;
    hideFromCapture(window, true);
    window.setClickThrough(true);
    // The time starts when the page is drawn. Otherwise a slow page would close before it appears.
    window.on('ready-to-show', () => setTimeout(window.destroy, FLASH_MS));
    window.on('closed', () => {
      if (shown === window) shown = null;
    });
  };
}

/**
 * Where windows can't be half transparent, the edge doesn't fade out, because the window behind the page is white as
 * well.
 */
const FLASH_PAGE = `<!doctype html>
<title>Tavlo</title>
<style>
  html, body { margin: 0; height: 100%; overflow: hidden; background: transparent; pointer-events: none; }
  body { box-sizing: border-box; border: 10px solid #fff; box-shadow: inset 0 0 28px 8px rgb(255 255 255 / 55%);
    animation: flash 280ms ease-out forwards; }
  @keyframes flash { to { opacity: 0; } }
</style>
`;
