import type { Displays, Origin, PlatformWindow, Rectangle, WindowOptions, Windows } from '../../platform';
import { withTimeout } from '../running/bounded-wait';
import {
  concealMeetingToolbar,
  dockMeetingToolbarOffscreen,
  OFFSCREEN,
  pinAllowed,
  restoreMainWindow,
  restoreMeetingToolbarOnscreen,
} from './meeting-toolbar';
import type { RecorderConfig } from './recorder-messages';
import { DEFAULT_WAIT_MS } from './recorder-open';
import type { CapturePush, RecorderState } from './recorder-state';
import { BAR_FROM_BOTTOM, bringToFront, defaultOverlayBar, type RecordingBar, roundRectangle } from './recording-bar';

/** From the checkout a page comes slower than from a finished build. */
const DEVELOPMENT_WAIT_MS = 30_000;
const PIN_EVERY_MS = 700;
const FLASH_MS = 320;
const FLASH_PATH = '/capture-flash';

export type ToolbarSize = { fill: true; interactive?: boolean } | { fill?: false; width?: number; height?: number };

const aboveBottom = (area: Rectangle, { width, height }: Pick<Rectangle, 'width' | 'height'>): Rectangle =>
  roundRectangle({
    x: area.x + (area.width - width) / 2,
    y: area.y + area.height - height - BAR_FROM_BOTTOM,
    width,
    height,
  });

/** Where the meeting bar goes when its page asks for a size. */
export function meetingBarBounds(area: Rectangle, { width = 640, height = 136 }: { width?: number; height?: number }) {
  return aboveBottom(area, {
    width: Math.min(Math.round(width), Math.max(160, area.width - 48)),
    height: Math.min(Math.round(height), Math.max(56, area.height - 48)),
  });
}

export type RecorderWindowParts = {
  state: RecorderState;
  bridge: { push: CapturePush };
  windows: Pick<Windows, 'open'>;
  displays: Pick<Displays, 'all' | 'primary'>;
  origin: Pick<Origin, 'serve'>;
  packaged: boolean;
  iconPath: () => string;
  bar: RecordingBar;
  hideFromCapture: (window: PlatformWindow, on: boolean) => void;
  updateTrayMenu: () => void;
  /** The recorder window went away, and nobody here closed it. */
  onRecorderLost: () => void;
  onOverlayClosed: () => void;
};

export type RecorderWindows = ReturnType<typeof createRecorderWindows>;

/** The windows that come up for a capture: the recorder itself, the overlay, and a short flash. */
export function createRecorderWindows(parts: RecorderWindowParts) {
  const { state, bridge, windows, displays, bar, hideFromCapture } = parts;
  const waitForPageMs = parts.packaged ? DEFAULT_WAIT_MS : DEVELOPMENT_WAIT_MS;
  let pinTimer: NodeJS.Timeout | undefined;
  let barTakesMouse = false;

  parts.origin.serve(FLASH_PATH, async () => ({
    status: 200,
    headers: { 'Content-Type': 'text/html; charset=utf-8' },
    body: FLASH_PAGE,
  }));

  const toolbar = () => (state.toolbarWindow?.isDestroyed() ? null : state.toolbarWindow);
  const isMeeting = () => Boolean(state.activeRecorderConfig?.meeting);
  /** Shown at once, but the keyboard stays with the program that is going to be recorded. */
  function open(options: Partial<WindowOptions> & Pick<WindowOptions, 'page' | 'size'>) {
    const own = { title: 'Tavlo', frameless: true, resizable: false, listed: false, visible: false } as const;
    const window = windows.open({ ...own, bridge: 'murri', ...options });
    window.show({ focus: false });
    return window;
  }

  // --- The recorder window ------------------------------------------------------------------------------------------

  function createToolbar(config: RecorderConfig): PlatformWindow {
    state.activeRecorderConfig = config;
    barTakesMouse = false;
    const shared = {
      page: `/?view=${config.meeting ? 'meeting-toolbar' : 'toolbar'}`,
      iconPath: parts.iconPath(),
      ...(state.captureGrant && { captureSource: state.captureGrant }),
    };
    const { bounds } = displays.primary();
    const window = config.meeting
      ? open({ ...shared, transparent: true, floating: 'screen-saver', position: bounds, size: bounds })
      : // Invisible but never hidden: a hidden window starves canvas and encoder, and the take ends as an empty file.
        open({ ...shared, floating: 'floating', position: OFFSCREEN, size: { width: 320, height: 1 }, opacity: 0 });
    state.toolbarWindow = window;
    hideFromCapture(window, true);
    window.setClickThrough(true);

    void window.loaded().then((loaded) => {
      if (!loaded || state.toolbarWindow !== window || !state.activeRecorderConfig) return;
      bridge.push(window, 'onRecorderConfig', state.activeRecorderConfig);
      if (config.meeting) pinControlPanel();
    });
    if (config.meeting) window.on('blur', pinControlPanel);
    const lost = () => {
      if (state.toolbarWindow !== window) return;
      state.toolbarWindow = null;
      if (!window.isDestroyed()) window.destroy();
      parts.onRecorderLost();
    };
    window.on('closed', lost);
    window.on('page-crashed', lost);
    return window;
  }

  /** Whether the recorder's page has loaded, as soon as that is known. */
  async function waitForToolbar(): Promise<boolean> {
    const window = toolbar();
    return window !== null && (await withTimeout(window.loaded(), waitForPageMs)) === true;
  }

  // --- The meeting bar ----------------------------------------------------------------------------------------------

  function placeToolbar() {
    const window = toolbar();
    if (!window || !pinAllowed(state.meetingToolbarConcealed)) return;
    window.setBounds(aboveBottom(displays.primary().workArea, window.bounds()));
  }

  /** Full-screen programs push other windows down; the bar must stay reachable. */
  function pinControlPanel() {
    const window = toolbar();
    if (!window || !pinAllowed(state.meetingToolbarConcealed)) return;
    if (isMeeting() && !state.recordingBarVisible) return;
    window.setFloating('screen-saver');
    if (!window.isVisible()) window.show({ focus: false });
    window.raise();
  }

  function stopPinning() {
    clearInterval(pinTimer);
    pinTimer = undefined;
  }

  function startPinning() {
    stopPinning();
    pinControlPanel();
    pinTimer = setInterval(pinControlPanel, PIN_EVERY_MS);
  }

  function resizeToolbar(size: ToolbarSize) {
    const window = toolbar();
    if (!window || (state.activeRecorderConfig && !isMeeting())) return;
    const { bounds, workArea } = displays.primary();
    const place = size?.fill ? bounds : meetingBarBounds(workArea, size ?? {});
    barTakesMouse = !size?.fill || Boolean(size.interactive);
    // Out of sight the bar only takes the size: on the screen it would catch clicks that nobody sees it catch.
    if (state.meetingToolbarConcealed || !state.recordingBarVisible) {
      window.setBounds({ width: place.width, height: place.height });
      return;
    }
    window.setClickThrough(!barTakesMouse);
    window.setBounds(place);
    pinControlPanel();
  }

  function showMeetingBar(visible: boolean) {
    if (!visible) dockMeetingToolbarOffscreen(toolbar());
    else if (restoreMeetingToolbarOnscreen(toolbar(), placeToolbar)) {
      // Its page has no reason to ask again, and would stay deaf.
      toolbar()?.setClickThrough(!barTakesMouse);
      pinControlPanel();
    }
  }

  /** The bar leaves the screen while its meeting is saved; only the end of the recorder brings it back. */
  function concealMeetingToolbarNow(): boolean {
    if (!isMeeting() || !toolbar()) return false;
    state.meetingToolbarConcealed = true;
    stopPinning();
    restoreMainWindow(state.mainWindow);
    parts.updateTrayMenu();
    return concealMeetingToolbar(toolbar(), { meeting: true }).concealed;
  }

  // --- The overlay --------------------------------------------------------------------------------------------------

  function createOverlay(displayId = ''): PlatformWindow {
    state.drawModeOn = false;
    state.webcamPreviewOn = false;
    state.selectedDisplayId = displayId || state.selectedDisplayId || '';
    const display = bar.overlayDisplay();
    const { bounds } = display;
    state.overlayBarBounds = defaultOverlayBar(display);
    state.overlayFilled = true;

    const window = open({
      page: '/?view=overlay',
      transparent: true,
      floating: 'screen-saver',
      position: bounds,
      size: bounds,
      // Shows through at soft edges, and all that lies on this window is dark.
      background: '#141625',
    });
    state.overlayWindow = window;
    hideFromCapture(window, true);
    window.setClickThrough(true);
    window.on('move', bar.rememberOverlayBar);
    window.on('resize', bar.rememberOverlayBar);
    window.on('blur', () => {
      if (state.recordingBarVisible) bringToFront(window);
    });
    void window.loaded().then((loaded) => {
      if (!loaded || state.overlayWindow !== window) return;
      if (state.recordingBarVisible) bringToFront(window);
      else window.hide();
      bar.broadcastRecordingBarVisible();
    });
    window.on('closed', () => {
      if (state.overlayWindow !== window) return;
      state.overlayWindow = null;
      state.overlayBarBounds = null;
      state.overlayFilled = false;
      parts.onOverlayClosed();
    });
    return window;
  }

  // --- The flash of a snapshot --------------------------------------------------------------------------------------

  function flashCaptureEdges() {
    state.captureFlashWindow?.destroy();
    const { bounds } = bar.overlayDisplay();
    const window = open({
      page: FLASH_PATH,
      bridge: 'none',
      transparent: true,
      floating: 'screen-saver',
      position: bounds,
      size: bounds,
      focusable: false,
      background: '#FFFFFF',
    });
    state.captureFlashWindow = window;
    hideFromCapture(window, true);
    window.setClickThrough(true);
    // Counted from when it is drawn: a page that is slow to open would otherwise close before.
    window.on('ready-to-show', () => setTimeout(window.destroy, FLASH_MS));
    window.on('closed', () => {
      if (state.captureFlashWindow === window) state.captureFlashWindow = null;
    });
  }

  // --- The end ------------------------------------------------------------------------------------------------------

  /** Takes the windows away. Their own closing is then no accident any more. */
  function closeWindows() {
    stopPinning();
    const { overlayWindow, toolbarWindow } = state;
    state.toolbarWindow = null;
    overlayWindow?.destroy();
    toolbarWindow?.destroy();
    restoreMainWindow(state.mainWindow);
  }

  return {
    createToolbar,
    createOverlay,
    waitForToolbar,
    startPinning,
    stopPinning,
    placeToolbar,
    pinControlPanel,
    resizeToolbar,
    showMeetingBar,
    concealMeetingToolbarNow,
    flashCaptureEdges,
    closeWindows,
  };
}

/** Where nothing can be half transparent the edge is simply there and gone: the page behind it is white as well. */
const FLASH_PAGE = `<!doctype html>
<title>Tavlo</title>
<style>
  html, body { margin: 0; height: 100%; overflow: hidden; background: transparent; }
  body { box-sizing: border-box; border: 10px solid #fff; box-shadow: inset 0 0 28px 8px rgb(255 255 255 / 55%);
    animation: flash 280ms ease-out forwards; }
  @keyframes flash { to { opacity: 0; } }
</style>
`;
