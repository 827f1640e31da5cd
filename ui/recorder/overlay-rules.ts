import type { RecorderStatus } from '../../capture/recorder/recorder-status';
import type { OverlaySize } from '../../capture/recorder/recording-bar';
import type { Rectangle, Size } from '../../platform';
import { NO_SYSTEM_SOUND } from './display-capture';

/** Decides what the overlay shows, how large its window is and when it takes the mouse. */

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
  /**
   * An error from elsewhere than the recorder, such as a full disk. It stays until it is resolved or the phase changes.
   */
  sideError: string;
};

export const FIRST_STATUS: OverlayStatus = { recorder: { phase: 'boot' }, sideError: '' };

export function statusArrived(before: OverlayStatus, given: RecorderStatus | null | undefined): OverlayStatus {
  const status = given ?? {};
  // This is about an earlier meeting, which is still being processed in the background.
  if (status.meetingId) return before;
  if (Object.keys(status).length === 0) return { recorder: {}, sideError: '' };
  const isSaving = before.recorder.phase === 'saving';
  // The recorder keeps publishing its time until it knows of the stop.
  if (isSaving && status.phase === 'recording') return before;
  // The main process announces this phase first, and doesn't know the other values.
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
/**
 * Leaves out the notice about missing system sound, which would only worry the user here. The main window explains it.
 */
export const shownNotice = ({ notice }: RecorderStatus) => (notice === NO_SYSTEM_SOUND ? '' : (notice ?? ''));

// --- The window -----------------------------------------------------------------------------------------------------

export type Situation = { status: RecorderStatus; drawing: boolean; collapsed: boolean };

/** Returns the size to ask for, or null while the main process decides. */
export function wantedSize({ status, drawing, collapsed }: Situation): OverlaySize | null {
  if (drawing) return null;
  if (isStartPhase(status)) return { fill: true };
  if (status.phase !== 'recording') return null;
  if (status.webcam || status.drawn) return { fill: true };
  if (collapsed) return { width: COLLAPSED_WIDTH, height: CONSOLE_HEIGHT };
  return { width: EXPANDED_WIDTH, height: CONSOLE_HEIGHT + (status.ai ? AI_DOCK_HEIGHT : 0) };
}

/**
 * Returns whether the overlay takes the mouse everywhere, and not only on its controls. While the user is drawing, it
 * does so anyway.
 */
export function takesMouse(status: RecorderStatus, drawing: boolean): boolean {
  if (isStartPhase(status)) return needsAnswer(status);
  if (status.phase === 'saving') return true;
  return status.phase === 'recording' && !drawing && !status.webcam && !status.drawn;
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

/** Whether the window covers its whole display, and isn't only as large as the bar. */
export const coversDisplay = ({ height }: Size) => height > TALLEST_BAR;

/**
 * Returns the place of the console on a page that covers the display: where the bar was before. It grows to the right,
 * so that "Stop" never moves.
 */
export function placeOnPage(bar: Rectangle | null, collapsed: boolean, page: Size): Rectangle | null {
  if (!bar) return null;
  const size = { width: collapsed ? COLLAPSED_WIDTH : EXPANDED_WIDTH, height: CONSOLE_HEIGHT };
  return clampRect({ x: bar.x, y: bar.y + bar.height - CONSOLE_HEIGHT, ...size }, page, 0);
}

/** Returns the interval of automatic screenshots that the user has typed, or null if it isn't a valid one. */
export function shotIntervalSeconds(text: string): number | null {
  const seconds = Number(text);
  return Number.isFinite(seconds) && seconds > 0 ? seconds : null;
}
