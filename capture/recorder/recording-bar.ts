import { isDeepStrictEqual } from 'node:util';
import type { Display, Displays, PlatformWindow, Point, Rectangle } from '../../platform';
import { webcamBubbleRect } from '../drawing/annotations';
import type { EscapeKey } from './escape-key';
import type { MeetingToolbar } from './meeting-toolbar';
import type { RecorderRelay } from './recorder-relay';
import { type CapturePush, isBarVisible, isMediaRecording, type RecorderState } from './recorder-state';

/**
 * During a screen capture the overlay is either the recording bar, a small rectangle that the user can move, or it
 * covers its whole display: before the recording starts, with the camera circle, while the user draws, and as long as
 * drawings are visible.
 */

const BAR_WIDTH = 720;
export const BAR_HEIGHT = 72;
export const BAR_FROM_BOTTOM = 18;
const FROM_SIDE = 24;
const FROM_FACE = 8;
const SMALLEST_BAR = { width: 160, height: 56 };

export type OverlaySize = { fill: true } | { fill?: false; width?: number; height?: number };
/** Relative to the display's top-left corner. */
export type BarPlace = Point & { width?: number; height?: number };

export const roundRectangle = ({ x, y, width, height }: Rectangle): Rectangle => ({
  x: Math.round(x),
  y: Math.round(y),
  width: Math.round(width),
  height: Math.round(height),
});

/** Puts a window above all others without giving it the keyboard focus. */
export function bringToFront(window: PlatformWindow) {
  window.show({ focus: false });
  window.setFloating('screen-saver');
  window.raise();
}

/** Returns the display with this id, or the primary display if there is none. */
export const displayOf = (displays: Pick<Displays, 'all' | 'primary'>, id: string): Display =>
  displays.all().find((display) => String(display.id) === id) ?? displays.primary();

/**
 * Returns the bar's default place: centred above the desktop's panel, or further right if it would cover the user's
 * face, as on an upright screen.
 */
export function defaultOverlayBar(
  { bounds, workArea }: Pick<Display, 'bounds' | 'workArea'>,
  withFace = false,
): Rectangle {
  const width = Math.min(BAR_WIDTH, Math.max(320, workArea.width - 2 * FROM_SIDE));
  const middle = workArea.x + (workArea.width - width) / 2;
  const face = webcamBubbleRect(bounds.width, bounds.height);
  const besideFace = Math.min(
    bounds.x + face.x + face.size + FROM_FACE,
    workArea.x + workArea.width - width - FROM_SIDE,
  );
  return roundRectangle({
    x: withFace ? Math.max(middle, besideFace) : middle,
    y: workArea.y + workArea.height - BAR_HEIGHT - BAR_FROM_BOTTOM,
    width,
    height: BAR_HEIGHT,
  });
}

export function clampBarBounds(bar: Rectangle, { bounds: area }: Pick<Display, 'bounds'>): Rectangle {
  const width = Math.min(Math.max(SMALLEST_BAR.width, bar.width), area.width);
  const height = Math.min(Math.max(SMALLEST_BAR.height, bar.height), area.height);
  return roundRectangle({
    x: Math.min(Math.max(area.x, bar.x), area.x + area.width - width),
    y: Math.min(Math.max(area.y, bar.y), area.y + area.height - height),
    width,
    height,
  });
}

/** Resizes the bar. Its left and bottom edges stay in place. */
export function resizedBar(bar: Rectangle, { width = bar.width, height = bar.height }: Partial<Rectangle>): Rectangle {
  const size = { width: Math.round(width), height: Math.round(height) };
  return { x: bar.x, y: bar.y + bar.height - size.height, ...size };
}

type Outside = {
  state: RecorderState;
  bridge: { push: CapturePush };
  displays: Pick<Displays, 'all' | 'primary' | 'nearestTo' | 'hidesOtherPrograms'>;
  relay: Pick<RecorderRelay, 'sendRecorderControl' | 'stroke'>;
  escapeKey: Pick<EscapeKey, 'armDrawEscape'>;
  /** Shows and hides the bar of a meeting, which uses the same flag. */
  meetingToolbar: Pick<MeetingToolbar, 'showMeetingBar'>;
  /** Keeps the overlay out of recordings, or lets it appear in them. */
  hideFromCapture: (window: PlatformWindow, on: boolean) => void;
  updateTrayMenu: () => void;
};

export type RecordingBar = ReturnType<typeof createRecordingBar>;

export function createRecordingBar(parts: Outside) {
  const { state, bridge, displays, escapeKey } = parts;

  const overlay = () => (state.overlayWindow?.isDestroyed() ? null : state.overlayWindow);
  const overlayDisplay = (id = state.selectedDisplayId) => displayOf(displays, id);
  const isOnScreen = () => isBarVisible(state) || state.drawModeOn || state.drawingsShown;
  const mustCover = () => state.webcamPreviewOn || state.drawingsShown;
  let isOverlayInvisible = false;
  /** Where the bar was before it had to make way on a smaller display. It returns there once there is room again. */
  let pushed: { from: Rectangle; to: Rectangle } | undefined;
  const currentBar = () => state.overlayBarBounds ?? overlay()?.bounds() ?? defaultOverlayBar(overlayDisplay());

  /** The bar's place on a page that covers the whole display. */
  function barOnPage(): Rectangle {
    const { bounds } = overlayDisplay();
    const bar = currentBar();
    return roundRectangle({ ...bar, x: bar.x - bounds.x, y: bar.y - bounds.y });
  }

  /** Returns the bar's place on a display, and remembers where it would be if there was room. */
  function barOn(display: Display, size: Partial<Rectangle> = {}): Rectangle {
    const bar = currentBar();
    const wanted = resizedBar(pushed && isDeepStrictEqual(bar, pushed.to) ? pushed.from : bar, size);
    const shown = clampBarBounds(wanted, display);
    pushed = { from: wanted, to: shown };
    return shown;
  }

  /**
   * On Wayland, only the desktop knows which screen it shares. The user can show us by moving the bar there. Then they
   * also draw on that screen.
   */
  function rememberOverlayBar() {
    const window = overlay();
    if (!window || state.drawModeOn || state.overlayFilled) return;
    const bar = window.bounds();
    state.overlayBarBounds = bar;
    if (!state.captureGrant?.desktopAsks) return;
    state.selectedDisplayId = displays.nearestTo({ x: bar.x + bar.width / 2, y: bar.y + bar.height / 2 }).id;
  }

  function placeOverlay(drawing = state.drawModeOn) {
    const window = overlay();
    if (!window) return;
    const display = overlayDisplay();
    // Drawings belong in the recording, so the overlay is visible to it while the user draws.
    parts.hideFromCapture(window, !drawing);
    if (!drawing) state.overlayFilled = mustCover();
    const covers = drawing || state.overlayFilled;
    if (!covers) state.overlayBarBounds = barOn(display);
    if (isOnScreen()) window.setBounds(covers ? display.bounds : (state.overlayBarBounds ?? display.bounds));
    else window.hide();
  }

  /**
   * Makes the overlay invisible while the desktop asks what to share and before the first picture is taken, and then
   * visible again. The page also removes its countdown, but on a busy computer that can be too late.
   */
  function setOverlayInvisible(invisible: boolean) {
    if (invisible === isOverlayInvisible) return;
    isOverlayInvisible = invisible;
    const window = overlay();
    window?.setOpacity(invisible ? 0 : 1);
    if (!invisible) return;
    // Resets the window's shape, so that the old countdown doesn't reappear with the window.
    window?.setShape([]);
    window?.setShape(null);
  }

  function resizeOverlay(size: OverlaySize): Rectangle | null {
    const window = overlay();
    if (!window || state.drawModeOn) return null;
    const display = overlayDisplay();
    if (size?.fill) {
      state.overlayFilled = true;
      window.setBounds(display.bounds);
    } else if (!mustCover()) {
      // Set before the window moves, because moving it calls `rememberOverlayBar`.
      const bar = barOn(display, size ?? {});
      state.overlayFilled = false;
      state.overlayBarBounds = bar;
      if (isOnScreen()) window.setBounds(bar);
    }
    return barOnPage();
  }

  /** Places the overlay again after the displays have changed, because it could be out of reach. */
  function placeOverlayAnew() {
    if (state.drawModeOn) placeOverlay();
    else resizeOverlay(state.overlayFilled ? { fill: true } : {});
  }

  function moveOverlayBar(place: BarPlace) {
    const window = overlay();
    if (!window || !isOnScreen() || !Number.isFinite(place?.x) || !Number.isFinite(place?.y)) return;
    const display = overlayDisplay();
    const { width, height } = currentBar();
    const bar = clampBarBounds(
      {
        x: display.bounds.x + place.x,
        y: display.bounds.y + place.y,
        width: place.width ?? width,
        height: place.height ?? height,
      },
      display,
    );
    state.overlayBarBounds = bar;
    if (!state.overlayFilled && !state.drawModeOn) window.setBounds(bar);
  }

  /**
   * Ignored while only drawings are visible. They never take the mouse, but a page that doesn't know yet that its bar
   * is hidden still asks for it.
   */
  function setOverlayInteractive(on: boolean) {
    if (isBarVisible(state) || state.drawModeOn) overlay()?.setClickThrough(!on && !state.drawModeOn);
  }

  function broadcastRecordingBarVisible() {
    for (const window of [state.overlayWindow, state.recorder?.window, state.mainWindow]) {
      bridge.push(window, 'onRecordingBarVisible', isBarVisible(state));
    }
  }

  function setDrawMode(wanted: boolean) {
    const on = Boolean(wanted);
    if (on && !state.drawModeOn) rememberOverlayBar();
    state.drawModeOn = on;
    escapeKey.armDrawEscape(on);
    // On desktops that hide other programs, visible drawings block clicks on everything around them, so they disappear
    // when the user puts the pen away. They are removed from the film as well, because the user wouldn't know that they
    // are still in it. When the recording has stopped, they stay for its last picture.
    if (!on && isMediaRecording(state) && displays.hidesOtherPrograms()) parts.relay.stroke({ type: 'clear' });
    const window = overlay();
    if (!window) return;
    if (on && state.recorder && !state.recorder.barVisible) {
      state.recorder.barVisible = true;
      broadcastRecordingBarVisible();
    }
    placeOverlay(on);
    // After a stop, the page takes the mouse, but may only say so after the second click of a double click on "Stop".
    window.setClickThrough(!on && state.recorder?.status.phase !== 'saving');
    bridge.push(window, 'onDrawMode', on, on ? barOnPage() : null);
    // The keyboard stays with the program below, so that the user can go on to the next slide with the pen in hand.
    if (isOnScreen()) bringToFront(window);
  }

  function showOverlay(visible: boolean) {
    const window = overlay();
    if (!window) return;
    if (visible) {
      placeOverlay();
      window.setClickThrough(true);
      bringToFront(window);
      return;
    }
    if (state.drawModeOn) {
      state.drawModeOn = false;
      escapeKey.armDrawEscape(false);
      parts.relay.sendRecorderControl('draw', { on: false });
      bridge.push(window, 'onDrawMode', false, null);
    }
    window.setClickThrough(true);
    placeOverlay();
  }

  function setRecordingBarVisible(visible: boolean): boolean {
    const { recorder } = state;
    if (!recorder) return true;
    recorder.barVisible = Boolean(visible);
    // A meeting that is being saved has no bar any more.
    if (recorder.isConcealed) return recorder.barVisible;
    if (recorder.config.meeting) parts.meetingToolbar.showMeetingBar(recorder.barVisible);
    else showOverlay(recorder.barVisible);
    broadcastRecordingBarVisible();
    parts.updateTrayMenu();
    return recorder.barVisible;
  }

  return {
    overlayDisplay,
    rememberOverlayBar,
    placeOverlay,
    placeOverlayAnew,
    setOverlayInvisible,
    resizeOverlay,
    moveOverlayBar,
    setOverlayInteractive,
    setDrawMode,
    setRecordingBarVisible,
    broadcastRecordingBarVisible,
  };
}
