import type { HotkeyStatus } from '../core/hotkeys';
import { request, subscription } from '../core/operation';
import type { Loss } from '../core/quit-blockers';
import type { PublicSettings, SavedSettings, SettingsPatch } from '../core/settings-values';
import type { UpdateCheck } from './updates';

export const appOperations = {
  /** Cancels sign-ins to calendars and chats. The user can close their pages without Tavlo noticing. */
  cancelSignIns: request<[], void>('cancel-sign-ins'),
  copyText: request<[text: string], void>('copy-text'),
  getVersion: request<[], string>('get-version'),
  openLink: request<[address: string], void>('open-link'),
  /** Brings the main window to the front, with the page of the running capture. */
  showCapture: request<[], void>('show-capture'),
  onShowCapture: subscription<[]>('capture-wanted', () => []),
  /** The user has minimised or closed the main window, and can't see or use it any more. Closing only hides it. */
  onOutOfSight: subscription<[how: 'minimized' | 'closed']>('window-out-of-sight'),
  /** Both ask the user first if something would be lost, except with `anyway`. */
  quit: request<[anyway?: boolean], true>('quit'),
  restart: request<[anyway?: boolean], true>('restart'),
  onLeaveQuestion: subscription<[way: 'quit' | 'restart', losses: Loss[]]>('leave-question'),
  getHotkeyStatus: request<[], HotkeyStatus>('get-hotkey-status'),
  /**
   * Returns the next of Tavlo's own shortcuts that the user presses, or null if that takes too long. The system doesn't
   * pass these key presses to the page.
   */
  nextHotkey: request<[], string | null>('next-hotkey'),
  ignoreHotkeys: request<[], void>('ignore-hotkeys'),
  onHotkeyStatus: subscription<[HotkeyStatus]>('hotkey-status'),
  getSettings: request<[], PublicSettings>('get-settings'),
  setSettings: request<[patch: SettingsPatch], SavedSettings>('set-settings'),
  checkUpdates: request<[], UpdateCheck>('check-updates'),

  // From outside: for tests and other programs that control a window.
  openFolder: request<[path: string], void>('open-folder'),
  pickLocalBucket: request<[], SavedSettings | null>('pick-local-bucket'),
  showInFolder: request<[path: string], void>('show-in-folder'),
};
