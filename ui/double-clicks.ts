const CONTROLS = 'button, a, label, input, textarea, [contenteditable], [role=button], [role=menuitem]';

/** The dialogs, and the pages of the main window. Each is a new element. */
const LAYERS = '.modal-back, .pane';

const around = (place: EventTarget | null, selector: string) =>
  place instanceof Element ? place.closest(selector) : null;

/**
 * Returns what a button does, as far as the user can tell. After "Pause", the same button says "Resume". Players are
 * left out: people press "Play" and at once "Pause" to get to an exact place.
 */
const meaningOf = (control: Element | null) =>
  control instanceof HTMLButtonElement && !control.closest('.player-controls, .audio-player')
    ? [control.ariaLabel, control.textContent, control.ariaPressed].join()
    : '';

/** How far hands that tremble move the mouse between two clicks on one spot. */
export const SAME_SPOT_PX = 12;

/**
 * If the pointer moves by three pixels, the browser no longer counts the second click as a part of a double click. This
 * only matters in the recording bar, where nobody notices that a pause has ended.
 */
const TREMBLES_FOR_MS = 300;

/**
 * Some people click slowly, or again if nothing happens at once. They need this long to notice that the first click has
 * opened or closed a dialog or a page. Within one page, each click counts: some remove one tag after the other without
 * moving the mouse.
 */
const NOTICED_AFTER_MS = 1_000;

/**
 * A click beside a dialog closes it. Nobody means that where they have just pressed a button, unless they have had the
 * time to read the dialog.
 */
const CLOSES_AFTER_MS = 4_000;

/** The second click of a double click comes sooner than this. */
export const SECOND_WITHIN_MS = 400;
let clickedAt = Number.NEGATIVE_INFINITY;

/**
 * Resolves once no second click can follow the last one. Wait for this before you remove a window that lies above
 * another program, because the click would hit that program: under the bar of a meeting there is often "Unmute".
 */
export async function afterSecondClick(): Promise<void> {
  const leftMs = clickedAt + SECOND_WITHIN_MS - performance.now();
  if (leftMs > 0) await new Promise((resolve) => setTimeout(resolve, leftMs));
}

/** Nobody reads a question that has opened by itself, and answers it, this quickly. */
export const READ_AFTER_MS = 700;
let surprisedAt = Number.NEGATIVE_INFINITY;

/**
 * Ignores the mouse until the user can have read a dialog that has opened by itself. They may still be clicking on
 * "Stop" in the recording bar, which was where the dialog is now.
 */
export function ignoreClicksOnSurprise() {
  surprisedAt = performance.now();
}

let pointer: { x: number; y: number } | null = null;

/** Returns where the mouse is in the window. Null until it has been there. */
export const pointerPlace = () => pointer;

const pixelsBetween = (one: MouseEvent, other: MouseEvent) =>
  Math.hypot(one.screenX - other.screenX, one.screenY - other.screenY);

/**
 * Ignores the second click on one spot if it hits something else than the first one. Otherwise it could answer a
 * question that has just opened under the pointer, or press a button or select a word behind a dialog that has just
 * closed. Nor may a double click undo itself, because the button now does the opposite. For the same reason, Enter
 * clicks only once, however long the user holds the key. Returns a function that ends this.
 */
export function ignoreStrayClicks() {
  const ending = new AbortController();
  let hit: Element | null = null;
  let layer: Element | null = null;
  /** The click that has hit it. Null once the user has done something else. */
  let first: MouseEvent | null = null;
  let meant = '';
  let isRepeated = false;

  function repeats(event: MouseEvent, control: Element | null, meaning: string): boolean {
    if (event.detail > 1) return true;
    if (!first || pixelsBetween(event, first) > SAME_SPOT_PX) return false;
    const waitedMs = event.timeStamp - first.timeStamp;
    if (control === hit) return waitedMs <= TREMBLES_FOR_MS && Boolean(control?.closest('.console'));
    // Somebody who knows the first steps presses one "Continue" after the other.
    if (meaning === meant) return false;
    const isBesideDialog = event.target instanceof Element && event.target.matches('.modal-back');
    if (isBesideDialog) return waitedMs < CLOSES_AFTER_MS;
    return waitedMs < NOTICED_AFTER_MS && around(event.target, LAYERS) !== layer;
  }

  const pass = (event: MouseEvent) => {
    // The keyboard and screen readers click like this. They don't click twice by accident.
    if (event.detail === 0) return;
    const control = around(event.target, CONTROLS);
    const meaning = meaningOf(control);
    if (event.type === 'mousedown' || event.detail > 1) isRepeated = repeats(event, control, meaning);
    if (!isRepeated) [hit, layer, first] = [control, around(event.target, LAYERS), event];
    const isSurprised = performance.now() - surprisedAt < READ_AFTER_MS;
    const isStray = isSurprised || (isRepeated && (control !== hit || meaning !== meant));
    if (event.type === 'click') {
      clickedAt = performance.now();
      // A user who really wants to undo the first click, and clicks once more, isn't ignored again.
      meant = meaning;
    }
    if (!isStray) return;
    event.stopPropagation();
    event.preventDefault();
  };
  const listen = <Name extends keyof WindowEventMap>(name: Name, hear: (event: WindowEventMap[Name]) => void) =>
    window.addEventListener(name, hear, { capture: true, passive: name === 'wheel', signal: ending.signal });
  listen('mousedown', pass);
  listen('click', pass);
  listen('mousemove', ({ clientX: x, clientY: y }) => {
    pointer = { x, y };
  });
  // Somebody who looks through a list scrolls it under the mouse, and clicks on the next item in the same place.
  listen('wheel', () => {
    first = null;
  });
  listen('keydown', (event) => {
    first = null;
    surprisedAt = Number.NEGATIVE_INFINITY;
    const isClick = event.target instanceof Element && event.target.closest('button, a, [role=button]');
    if (event.repeat && event.key === 'Enter' && isClick) event.preventDefault();
  });
  return () => ending.abort();
}
