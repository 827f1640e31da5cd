/**
 * Regular work of a page. Tavlo stays in the tray for weeks, so nothing may run while the window is hidden, or while
 * nothing in it can change.
 */

/** Calls `act` now and then at regular intervals, while the window is visible. Returns a function that ends this. */
export function repeatWhileVisible(act: () => void, everyMs: number): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;
  const follow = () => {
    clearInterval(timer);
    if (document.visibilityState === 'hidden') return;
    act();
    timer = setInterval(act, everyMs);
  };
  document.addEventListener('visibilitychange', follow);
  follow();
  return () => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', follow);
  };
}

/** Draws in the next display frame after a call of `soon`, and in the following ones while `draw` returns true. */
export function createFrameScheduler(draw: () => boolean) {
  let frame = 0;
  const soon = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      if (draw()) soon();
    });
  };
  return {
    soon,
    stop: () => cancelAnimationFrame(frame),
  };
}
