import type { PlatformWindow, Point } from '../../platform';

/** The window of the meeting bar: hidden, put back, and what the tray offers instead of it. */

export const OFFSCREEN: Point = { x: -10_000, y: -10_000 };

type Window = Pick<
  PlatformWindow,
  | 'isDestroyed'
  | 'isMinimized'
  | 'restore'
  | 'show'
  | 'focus'
  | 'raise'
  | 'setOpacity'
  | 'setBounds'
  | 'setClickThrough'
>;

/** Out of sight but still shown: in a window that is really hidden the encoder would starve. */
export function dockMeetingToolbarOffscreen(window: Window | null): boolean {
  if (!window || window.isDestroyed()) return false;
  window.show({ focus: false });
  window.setOpacity(0);
  window.setBounds(OFFSCREEN);
  window.setClickThrough(true);
  return true;
}

export function restoreMeetingToolbarOnscreen(window: Window | null, place: () => void): boolean {
  if (!window || window.isDestroyed()) return false;
  place();
  window.setOpacity(1);
  window.setClickThrough(true);
  window.show({ focus: false });
  window.raise();
  return true;
}

export function concealMeetingToolbar(window: Window | null, { meeting = false } = {}) {
  return meeting && dockMeetingToolbarOffscreen(window)
    ? ({ concealed: true, offscreen: OFFSCREEN } as const)
    : ({ concealed: false } as const);
}

export function restoreMainWindow(window: Window | null): { restored: boolean } {
  if (!window || window.isDestroyed()) return { restored: false };
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
  return { restored: true };
}

export const pinAllowed = (concealed: boolean) => !concealed;

/** The tray's entries while something is recorded, in their order. Without an action an entry only informs. */
export type RecordingTrayEntry = { label: string; action?: 'show-bar' | 'pause' | 'stop'; enabled?: boolean };

export type RecordingSituation = { live: boolean; concealed: boolean; barVisible: boolean; paused: boolean };

export function recordingTrayExtras({ live, concealed, barVisible, paused }: RecordingSituation): RecordingTrayEntry[] {
  if (!live) return [];
  if (concealed) return [{ label: 'Saving meeting…', enabled: false }];
  return [
    ...(barVisible ? [] : [{ label: 'Show recording bar', action: 'show-bar' } as const]),
    { label: paused ? 'Resume' : 'Pause', action: 'pause' },
    { label: 'Stop recording', action: 'stop' },
  ];
}
