import type { XEvent } from 'x11';
import { reply } from '../x11/x-link';
import type { HostState, Screen } from './host-windows';

const FOCUS_FOLLOWS_POINTER = 1;
const DETAIL_ANCESTOR = 0;
const DETAIL_INFERIOR = 2;
const DETAIL_NONLINEAR = 3;
const DETAIL_POINTER = 5;
const MODE_GRAB = 1;
const MODE_UNGRAB = 2;

type Focus = { focus: number; revertTo: number };

/** The keyboard of a window, which belongs to the page inside it. */
export function createWindowKeyboard({ X }: Screen, window: HostState, changed: (on: boolean) => void) {
  let focused = false;
  let before: Focus | null = null;

  const giveTo = (id: number) => X.SetInputFocus(id, FOCUS_FOLLOWS_POINTER, () => true);
  function setFocused(on: boolean) {
    if (on === focused) return;
    focused = on;
    changed(on);
  }

  return {
    isFocused: () => focused,

    /** To the page, or to the window as long as it has none. */
    take: () => giveTo(window.child || window.id),

    /** For windows outside the window manager, which nobody else gives the keyboard: they give it back in the end. */
    async borrow() {
      const now = await reply<Focus>((answered) => X.GetInputFocus(answered));
      if (!window.mapped || !window.child) return;
      if (now.focus !== window.child) before = now;
      giveTo(window.child);
    },
    giveBack() {
      if (window.free && focused && before) X.SetInputFocus(before.focus, before.revertTo, () => true);
      before = null;
    },

    /** `FocusIn` and `FocusOut` of the window itself. */
    heard({ name, detail, mode }: XEvent) {
      if (mode === MODE_GRAB || mode === MODE_UNGRAB || detail === DETAIL_POINTER) return;
      if (name === 'FocusIn') {
        if (window.child && (detail === DETAIL_ANCESTOR || detail === DETAIL_NONLINEAR)) giveTo(window.child);
        setFocused(true);
      } else if (detail !== DETAIL_INFERIOR) setFocused(false);
    },
  };
}
