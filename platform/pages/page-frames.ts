import type { CaptureSource, PagePermission, PlatformName } from '../index';

/** The frames that pages and the main process exchange over a window's socket. */

/** Sent by a page. Requests and messages are for the program, wishes are for the window itself. */
export type PageFrame =
  | { kind: 'request'; id: number; channel: string; values: unknown[] }
  | { kind: 'message'; channel: string; values: unknown[] }
  | { kind: 'wish'; id: number; wish: WindowWish };

/** Sent by a page after a lost connection: the requests and wishes that it still expects an answer to. */
export type WaitingFrame = { kind: 'waiting'; ids: number[] };

/** Sent to a page. */
export type MainFrame =
  | { kind: 'reply'; id: number; value: unknown }
  /** A part of a reply that is a long list. The reply with the last items follows. */
  | { kind: 'part'; id: number; items: unknown[] }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'event'; channel: string; values: unknown[] };

export type WindowWish =
  /** An address that the page wants to open or go to. */
  | { name: 'open'; address: string }
  /**
   * The areas that the page draws, and those in which it needs clicks, in pixels of the screen: x, y, width and height
   * of each, one after another. They are only valid while the window has this size.
   */
  | { name: 'shape'; boxes: number[]; clickable: number[]; size: PageSize }
  | { name: 'cursor'; cursor: string }
  /** The user has pressed a place that moves the window. */
  | { name: 'drag' }
  /** The user has pressed a text field in a window that the window manager doesn't know. */
  | { name: 'focus' }
  | { name: 'close' }
  /** An error that the page's code did not catch. */
  | { name: 'error'; message: string; stack: string }
  /** Asks whether the page may use something; answers true or false. */
  | { name: 'permission'; permission: PagePermission }
  /** The page is about to request display capture. The answer is what was granted, or null. */
  | { name: 'capture' }
  | { name: 'captured' };

/** In CSS pixels, with the number of screen pixels for each. */
export type PageSize = { width: number; height: number; pixels: number };

/** What a page is allowed to capture. */
export type Granted = Required<Pick<CaptureSource, 'kind' | 'desktopAsks'>>;

/** What the page's script is told before it runs. */
export type PageStart = {
  /** Tells the window's own socket from those of other windows. */
  token: string;
  bridge: 'murri' | 'meetingPrompt' | 'none';
  facts?: object;
  platform: PlatformName;
  e2eRecording: boolean;
  /** Screen pixels for each point. The page's own ratio also includes the zoom that the user has chosen. */
  displayScale: number;
  transparent: boolean;
  frameless: boolean;
};

/** A global variable with the `PageStart`. The page's script removes it before the page's own code runs. */
export const PAGE_START = '__tavloPageStart';

export const SOCKET_PATH = '/bridge';
export const POST_PATH = '/posted';
export const TOKEN_HEADER = 'x-tavlo-window';

/** The only channels that the meeting prompt panel can use. */
export const MEETING_PROMPT_CHANNELS = {
  start: 'meeting-prompt-start',
  dismiss: 'meeting-prompt-dismiss',
  disable: 'meeting-prompt-disable',
};
