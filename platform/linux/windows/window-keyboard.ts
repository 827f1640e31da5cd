import type { XEvent } from 'x11';
import { reply, sendRequest } from '../x11/x-link';
import type { HostState, Screen } from './host-windows';

const SET_INPUT_FOCUS = 42;
const FOCUS_FOLLOWS_POINTER = 1;
const DETAIL_ANCESTOR = 0;
const DETAIL_INFERIOR = 2;
const DETAIL_NONLINEAR = 3;
const DETAIL_POINTER = 5;
const MODE_GRAB = 1;
const MODE_UNGRAB = 2;

type Focus = { focus: number; revertTo: number };

/** Manages the keyboard focus of a window, which belongs to the page inside it. */
export function createWindowKeyboard(
  { X, root, inWayland }: Screen,
  window: HostState,
  changed: (on: boolean) => void,
) {
  let focused = false;
  let before: Focus | null = null;

  /** The X server ignores a request with an earlier time than that of the last change of focus. 0 means now. */
  function giveTo(id: number, time = 0) {
    const request = Buffer.from([SET_INPUT_FOCUS, FOCUS_FOLLOWS_POINTER, 3, 0, ...Array<number>(8).fill(0)]);
    request.writeUInt32LE(id, 4);
    request.writeUInt32LE(time >>> 0, 8);
    sendRequest(X, request);
  }
  function setFocused(on: boolean) {
    if (on === focused) return;
    focused = on;
    changed(on);
  }

  return {
    isFocused: () => focused,

    /**
     * Gives the keyboard to the page, or to the window while it has no page. `time` is when the user asked for that,
     * according to the window manager, because the user may have clicked on something else since.
     */
    take: (time?: number) => giveTo(window.child || window.id, time),

    /** Takes the keyboard for a window that would never get it from a window manager. `giveBack` returns it. */
    async borrow() {
      const now = await reply<Focus>((answered) => X.GetInputFocus(answered));
      if (!window.mapped || !window.child) return;
      if (now.focus !== window.child) before = now;
      giveTo(window.child);
    },
    /**
     * On Wayland, the X server doesn't know programs without X. But if the root window has the keyboard, GNOME and KDE
     * give it to the program that the user has worked with last.
     */
    giveBack() {
      if (window.unmanaged && focused && before) {
        X.SetInputFocus(inWayland ? root : before.focus, before.revertTo, () => true);
      }
      before = null;
    },

    /** Handles `FocusIn` and `FocusOut` of the window itself. */
    heard({ name, detail, mode }: XEvent) {
      // A shortcut or a menu only takes the keyboard for a moment.
      if (mode === MODE_GRAB || mode === MODE_UNGRAB || detail === DETAIL_POINTER) return;
      if (name === 'FocusIn') {
        // The window itself has got the keyboard, and not the page inside.
        if (window.child && (detail === DETAIL_ANCESTOR || detail === DETAIL_NONLINEAR)) giveTo(window.child);
        setFocused(true);
      } else if (detail !== DETAIL_INFERIOR) setFocused(false);
    },
  };
}
