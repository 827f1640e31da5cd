import type { BrowserPage } from '../browser/page-browser';
import type { PointerInput } from './host-windows';

const DOUBLE_CLICK_MS = 400;
const DOUBLE_CLICK_REACH = 5;
const MOST_MOVES_UNDER_WAY = 16;
const WHEEL_STEP = 100;
const BUTTON_NAMES: Record<number, string> = { 1: 'left', 2: 'middle', 3: 'right' };

/** Converts the state of buttons and modifier keys from X11's bits to those of the browser. */
const heldButtons = (state: number) => (state & 0x100 ? 1 : 0) | (state & 0x200 ? 4 : 0) | (state & 0x400 ? 2 : 0);
const modifiers = (state: number) =>
  (state & 0x8 ? 1 : 0) | (state & 0x4 ? 2 : 0) | (state & 0x40 ? 4 : 0) | (state & 0x1 ? 8 : 0);

/**
 * Sends the pointer to a page where the X server doesn't: over its transparent parts. `scale` returns how many pixels of
 * the screen each CSS pixel of the page has.
 */
export function createPagePointer(page: () => BrowserPage | null, scale: () => number) {
  let lastPress = { at: 0, x: 0, y: 0, clicks: 0 };
  let movesUnderWay = 0;

  async function send({ x, y, state }: PointerInput, more: object) {
    const place = { x: x / scale(), y: y / scale() };
    const values = { ...place, modifiers: modifiers(state), buttons: heldButtons(state), ...more };
    await page()
      ?.send('Input.dispatchMouseEvent', values)
      .catch(() => {});
  }

  async function move(input: PointerInput) {
    const held = [1, 2, 3].find((one) => input.state & (0x80 << one));
    // A busy page gets fewer movements, so that it doesn't fall behind the pointer. While a button is held, it gets all
    // of them, because a line needs them.
    if (!held && movesUnderWay >= MOST_MOVES_UNDER_WAY) return;
    movesUnderWay += 1;
    await send(input, { type: 'mouseMoved', button: BUTTON_NAMES[held ?? 0] ?? 'none' });
    movesUnderWay -= 1;
  }

  /** X11 reports the wheel as buttons: up, down, left and right. */
  async function turnWheel(input: PointerInput) {
    if (input.kind !== 'press') return;
    const step = input.button % 2 === 0 ? -WHEEL_STEP : WHEEL_STEP;
    const sideways = input.button > 5;
    await send(input, { type: 'mouseWheel', deltaX: sideways ? step : 0, deltaY: sideways ? 0 : step });
  }

  function countClick({ x, y }: PointerInput) {
    const near = Math.hypot(x - lastPress.x, y - lastPress.y) < DOUBLE_CLICK_REACH * scale();
    const again = near && performance.now() - lastPress.at < DOUBLE_CLICK_MS;
    lastPress = { at: performance.now(), x, y, clicks: again ? lastPress.clicks + 1 : 1 };
  }

  return async (input: PointerInput) => {
    const { kind, button } = input;
    if (kind === 'move') return move(input);
    if (button >= 4 && button <= 7) return turnWheel(input);
    if (kind === 'press') countClick(input);
    await send(input, {
      type: kind === 'press' ? 'mousePressed' : 'mouseReleased',
      button: BUTTON_NAMES[button] ?? 'none',
      clickCount: lastPress.clicks,
    });
  };
}
