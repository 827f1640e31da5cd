const CONTROLS = 'button, a, label, input, textarea, [contenteditable], [role=button], [role=menuitem]';

/**
 * Returns what a button does, as far as the user can tell. After "Pause", the same button says "Resume". Players are
 * left out: people press "Play" and at once "Pause" to get to an exact place.
 */
const meaningOf = (control: Element | null) =>
  control instanceof HTMLButtonElement && !control.closest('.player-controls, .audio-player')
    ? [control.ariaLabel, control.textContent, control.ariaPressed].join()
    : '';

/**
 * Ignores the second click of a double click if it hits another control than the first one. Otherwise it could answer a
 * question that has just opened under the pointer, or press a button or select a word behind a dialog that has just
 * closed. Nor may it undo the first click, because the button now does the opposite. For the same reason, Enter clicks
 * only once, however long the user holds the key. Returns a function that ends this.
 */
export function ignoreStrayClicks() {
  const ending = new AbortController();
  let hit: Element | null = null;
  let meant = '';
  const pass = (event: MouseEvent) => {
    const control = event.target instanceof Element ? event.target.closest(CONTROLS) : null;
    if (event.detail === 1) {
      hit = control;
      meant = meaningOf(control);
    }
    if (event.detail < 2 || (control === hit && meaningOf(control) === meant)) return;
    event.stopPropagation();
    event.preventDefault();
  };
  for (const event of ['mousedown', 'click'] as const) {
    window.addEventListener(event, pass, { capture: true, signal: ending.signal });
  }
  const pressAgain = (event: KeyboardEvent) => {
    const isClick = event.target instanceof Element && event.target.closest('button, a, [role=button]');
    if (event.repeat && event.key === 'Enter' && isClick) event.preventDefault();
  };
  window.addEventListener('keydown', pressAgain, { capture: true, signal: ending.signal });
  return () => ending.abort();
}
