/**
 * Acts at once, or when the pointer that is down has been let go. What moves the page while a press takes the focus away
 * would move the pressed control from under the pointer, and the click would be lost.
 */
export function afterPress(act: () => void) {
  if (!document.documentElement.matches(':active')) return act();
  const released = new AbortController();
  for (const event of ['pointerup', 'pointercancel']) {
    // The click comes after the release.
    const end = () => {
      released.abort();
      setTimeout(act);
    };
    window.addEventListener(event, end, { capture: true, signal: released.signal });
  }
}
