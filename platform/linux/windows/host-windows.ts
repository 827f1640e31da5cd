import { eventMask, type XClient, type XDisplay, type XEvent, type XShape } from 'x11';
import { userError } from '../../../core/user-error';
import type { Rectangle, Size } from '../../index';
import { nameForCapture } from '../capture/capture-name';
import { createCursors } from '../x11/x-cursors';
import { reply, type XLink } from '../x11/x-link';
import { atomsFor } from '../x11/x-properties';
import { type BrowserWindows, watchBrowserWindows } from './browser-windows';
import { createHostWindow, type Host } from './host-window';

/**
 * Each of Tavlo's windows is an X window of our own, with the browser's window inside it. So we control the title,
 * icon, state and close button, windows can be hidden and shown at once, and they survive a crash of the browser.
 * Everything here is in pixels of the screen.
 */

const ATOMS = [
  '_GTK_THEME_VARIANT',
  'WM_PROTOCOLS',
  'WM_DELETE_WINDOW',
  'WM_TAKE_FOCUS',
  'WM_STATE',
  'WM_CHANGE_STATE',
  'UTF8_STRING',
  '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_FRAME_EXTENTS',
  '_NET_STARTUP_ID',
  '_NET_SUPPORTED',
  '_NET_SUPPORTING_WM_CHECK',
  '_NET_WM_ACTION_MINIMIZE',
  '_NET_WM_CM_S0',
  '_NET_WM_ICON',
  '_NET_WM_NAME',
  '_NET_WM_PID',
  '_NET_WM_STATE',
  '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_FULLSCREEN',
  '_NET_WM_STATE_HIDDEN',
  '_NET_WM_STATE_SKIP_PAGER',
  '_NET_WM_STATE_SKIP_TASKBAR',
  '_NET_WM_USER_TIME',
  '_NET_WM_WINDOW_OPACITY',
] as const;

const RAISE_AFTER_MS = 100;

/** What all our windows share. */
export type Screen = {
  X: XClient;
  root: number;
  inWayland: boolean;
  atoms: Record<(typeof ATOMS)[number], number>;
  shape: XShape | null;
  /** A pixel format with transparency. It is only used on Wayland, where there is always a compositor. */
  glass: { visual: number; colours: number } | null;
  browserWindows: BrowserWindows;
  cursorFor(name: string): number;
};

export type HostOptions = {
  bounds: Rectangle;
  /** If false, the window manager chooses the position. */
  placed: boolean;
  title: string;
  background: number;
  /** Outside the window manager: no frame, above everything, on every workspace. */
  unmanaged: boolean;
  frameless: boolean;
  above: boolean;
  listed: boolean;
  minimum: Size | null;
  resizable: boolean;
  transparent: boolean;
};

export type PointerInput = { kind: 'press' | 'release' | 'move'; x: number; y: number; button: number; state: number };

export type HostEvents = {
  move(): void;
  resize(): void;
  focus(on: boolean): void;
  minimize(on: boolean): void;
  /** The user asks the window manager to close the window. */
  closeAsked(): void;
  /** The pointer is over a transparent part of a window that takes the mouse there. */
  pointer(input: PointerInput): void;
};

/** What all parts of one window need to know. `child` is the browser's window, or 0 if there is none. */
export type HostState = {
  readonly id: number;
  readonly unmanaged: boolean;
  bounds: Rectangle;
  child: number;
  mapped: boolean;
};

export type HostWindows = Awaited<ReturnType<typeof createHostWindows>>;

export async function createHostWindows(
  link: XLink,
  { noticeText, inWayland }: { noticeText: string; inWayland: boolean },
) {
  const display = await link.open();
  if (!display) throw userError('NO_DISPLAY', 'Tavlo cannot reach the graphical desktop.');
  const { client: X, resource_base: firstId, resource_mask: idBits } = display;
  const root = display.screen[0]?.root ?? 0;
  const isOurs = (id: number) => (id & ~idBits) === firstId;
  const screen: Screen = {
    X,
    root,
    inWayland,
    atoms: await atomsFor(X, ATOMS),
    shape: await reply<XShape>((answered) => X.require('shape', answered)).catch(() => null),
    glass: inWayland ? glassOf(display) : null,
    browserWindows: await watchBrowserWindows(X, root, { noticeText, isOurs }),
    cursorFor: createCursors(X),
  };
  /** In the order in which they are raised. */
  const hosts = new Set<Host>();
  let raising: NodeJS.Timeout | undefined;

  /** Raises unmanaged windows again, because no window manager keeps them above the others. */
  function raiseUnmanagedWindowsSoon() {
    raising ??= setTimeout(() => {
      raising = undefined;
      for (const host of hosts) if (host.floats()) host.raise();
    }, RAISE_AFTER_MS);
  }

  function heard(event: XEvent) {
    const { name, wid } = event;
    screen.browserWindows.heard(event);
    // Menus and tooltips of other programs also bypass the window manager, and must stay above our windows.
    const restacked = (name === 'ConfigureNotify' && wid === root) || (name === 'MapNotify' && event.event === root);
    if (restacked && !event.overrideRedirect) raiseUnmanagedWindowsSoon();
    for (const host of hosts) host.heard(event);
  }
  X.on('event', heard);
  X.ChangeWindowAttributes(root, { eventMask: eventMask.SubstructureNotify ?? 0 });

  return {
    create(options: HostOptions, tell: HostEvents): Host {
      const host = createHostWindow(screen, options, tell);
      hosts.add(host);
      return host;
    },
    destroy(host: Host) {
      hosts.delete(host);
      host.destroy();
    },
    raise(host: Host) {
      host.raise();
      hosts.delete(host);
      hosts.add(host);
    },

    catchBrowserWindow: screen.browserWindows.catch,
    hideNotices: screen.browserWindows.hideNotices,
    nameForCapture: (id: number, name: string) => nameForCapture(X, id, name),

    close() {
      clearTimeout(raising);
      X.off('event', heard);
    },
  };
}

function glassOf({ client: X, screen: [screen] }: XDisplay): Screen['glass'] {
  const visual = Number(Object.keys(screen?.depths[32] ?? {})[0]);
  if (!screen || !visual) return null;
  const colours = X.AllocID();
  X.CreateColormap(colours, screen.root, visual, 0);
  return { visual, colours };
}
