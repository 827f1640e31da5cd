/**
 * Runs `act` at once or, while the mouse button is down, after its release. A press takes the focus away from a field.
 * If that moved the page, the pressed control would no longer be under the pointer and would miss the click.
 */
export function runAfterMouseRelease(act: () => void) {
  if (!document.documentElement.matches(':active')) return act();
  const released = new AbortController();
  for (const event of ['pointerup', 'pointercancel']) {
    // The browser fires the click after the release.
    const end = () => {
      released.abort();
      setTimeout(act);
    };
    window.addEventListener(event, end, { capture: true, signal: released.signal });
  }
}
