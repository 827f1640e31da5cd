import type { RecorderStatus } from '../../capture/recorder/recorder-status';
import type { OverlaySize } from '../../capture/recorder/recording-bar';
import type { Rectangle, Size } from '../../platform';
import { NO_SYSTEM_SOUND } from './display-capture';

/** What the overlay shows, how large its window is and when it takes the mouse. */

const CONSOLE_HEIGHT = 72;
const AI_DOCK_HEIGHT = 52;
const COLLAPSED_WIDTH = 440;
const EXPANDED_WIDTH = 720;
const MARGIN = 8;
const TALLEST_BAR = 200;
const START_PHASES = ['boot', 'countdown', 'preparing', 'error'];

// --- The recorder's status ------------------------------------------------------------------------------------------

type OverlayStatus = {
  recorder: RecorderStatus;
  /** Something that went wrong beside the recorder, such as a full disk. It stays until that is over or the phase changes. */
  sideError: string;
};

export const FIRST_STATUS: OverlayStatus = { recorder: { phase: 'boot' }, sideError: '' };

export function statusArrived(before: OverlayStatus, given: RecorderStatus | null | undefined): OverlayStatus {
  const status = given ?? {};
  // Earlier meetings are still being finished in the background, and tell so on the same way.
  if (status.meetingId) return before;
  if (Object.keys(status).length === 0) return { recorder: {}, sideError: '' };
  const isSaving = before.recorder.phase === 'saving';
  // Until the recorder hears of the stop as well, it tells its time.
  if (isSaving && status.phase === 'recording') return before;
  // The main process says it first, and knows nothing but that.
  if (status.phase === 'saving')
    return { recorder: { ...before.recorder, ...status }, sideError: isSaving ? before.sideError : '' };
  if (status.phase) {
    return { recorder: status, sideError: status.phase === before.recorder.phase ? before.sideError : '' };
  }
  const { error, ...rest } = status;
  return { recorder: { ...before.recorder, ...rest }, sideError: error ?? before.sideError };
}

export const phaseOf = ({ phase }: RecorderStatus) => phase || 'boot';
export const isStartPhase = (status: RecorderStatus) => START_PHASES.includes(phaseOf(status));
export const needsAnswer = (status: RecorderStatus) =>
  status.phase === 'error' || Boolean(status.error) || Boolean(status.preflight);
/** Most captures have no system sound on purpose, and to read that it is missing would only unsettle. */
export const shownNotice = ({ notice }: RecorderStatus) => (notice === NO_SYSTEM_SOUND ? '' : (notice ?? ''));

// --- The window -----------------------------------------------------------------------------------------------------

export type Situation = { status: RecorderStatus; drawing: boolean; collapsed: boolean };

/** The size to ask for; none while the main process decides by itself. */
export function wantedSize({ status, drawing, collapsed }: Situation): OverlaySize | null {
  if (drawing) return null;
  if (isStartPhase(status)) return { fill: true };
  if (status.phase !== 'recording') return null;
  if (status.webcam || status.drawn) return { fill: true };
  if (collapsed) return { width: COLLAPSED_WIDTH, height: CONSOLE_HEIGHT };
  return { width: EXPANDED_WIDTH, height: CONSOLE_HEIGHT + (status.ai ? AI_DOCK_HEIGHT : 0) };
}

/** Whether the overlay takes the mouse everywhere; null when that depends on where the pointer is. */
export function takesMouse(status: RecorderStatus, drawing: boolean): boolean | null {
  if (isStartPhase(status)) return needsAnswer(status);
  if (status.phase === 'saving') return true;
  return status.phase === 'recording' && !drawing && !status.webcam && !status.drawn ? true : null;
}

// --- Places ---------------------------------------------------------------------------------------------------------

export function clampRect(rectangle: Rectangle, bounds: Size, margin = MARGIN): Rectangle {
  const width = Math.min(Math.max(0, rectangle.width), bounds.width - 2 * margin);
  const height = Math.min(Math.max(0, rectangle.height), bounds.height - 2 * margin);
  return {
    x: Math.round(Math.min(Math.max(margin, rectangle.x), Math.max(margin, bounds.width - width - margin))),
    y: Math.round(Math.min(Math.max(margin, rectangle.y), Math.max(margin, bounds.height - height - margin))),
    width: Math.round(width),
    height: Math.round(height),
  };
}

/** Whether the window lies over its whole display, and is no bar. */
export const coversDisplay = ({ height }: Size) => height > TALLEST_BAR;

/** On a page that covers the display, the console stays where the bar is. It grows to the right: "Stop" never moves. */
export function placeOnPage(bar: Rectangle | null, collapsed: boolean, page: Size): Rectangle | null {
  if (!bar) return null;
  const size = { width: collapsed ? COLLAPSED_WIDTH : EXPANDED_WIDTH, height: CONSOLE_HEIGHT };
  return clampRect({ x: bar.x, y: bar.y + bar.height - CONSOLE_HEIGHT, ...size }, page, 0);
}

/** The typed interval of automatic screenshots; null when it is none. */
export function shotIntervalSeconds(text: string): number | null {
  const seconds = Number(text);
  return Number.isFinite(seconds) && seconds > 0 ? seconds : null;
}
