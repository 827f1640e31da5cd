import type { HotkeyStatus } from '../core/hotkeys';
import type { Loss } from '../core/lost-at-end';
import { request, subscription } from '../core/operation';
import type { PublicSettings, SavedSettings, SettingsPatch } from '../core/settings-values';
import type { UpdateCheck } from './updates';

export const appOperations = {
  /** At calendars and chats, whose pages can be closed without a word. */
  cancelSignIns: request<[], void>('cancel-sign-ins'),
  copyText: request<[text: string], void>('copy-text'),
  getVersion: request<[], string>('get-version'),
  openLink: request<[address: string], void>('open-link'),
  /** Brings the main window to the front, with the page of the running capture. */
  showCapture: request<[], void>('show-capture'),
  onShowCapture: subscription<[]>('capture-wanted', () => []),
  /** Nobody sees the main window any more, nor reaches its buttons. Closing only hides it. */
  onOutOfSight: subscription<[how: 'minimized' | 'closed']>('window-out-of-sight'),
  /** Both ask first where something would be lost, unless the user wants it `anyway`. */
  quit: request<[anyway?: boolean], true>('quit'),
  restart: request<[anyway?: boolean], true>('restart'),
  onLeaveQuestion: subscription<[way: 'quit' | 'restart', losses: Loss[]]>('leave-question'),
  getHotkeyStatus: request<[], HotkeyStatus>('get-hotkey-status'),
  /** The next shortcut pressed that the system holds for us; null when nobody has pressed one for a while. */
  nextHotkey: request<[], string | null>('next-hotkey'),
  ignoreHotkeys: request<[], void>('ignore-hotkeys'),
  onHotkeyStatus: subscription<[HotkeyStatus]>('hotkey-status'),
  getSettings: request<[], PublicSettings>('get-settings'),
  setSettings: request<[patch: SettingsPatch], SavedSettings>('set-settings'),
  checkUpdates: request<[], UpdateCheck>('check-updates'),

  // From outside.
  openFolder: request<[path: string], void>('open-folder'),
  pickLocalBucket: request<[], SavedSettings | null>('pick-local-bucket'),
  showInFolder: request<[path: string], void>('show-in-folder'),
};
