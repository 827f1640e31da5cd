import type { CaptureSource, Displays, Unsubscribe } from '../../platform';

/**
 * How long a missing screen may take to come back by itself, as after a loose cable, a monitor switch, sleep or a new
 * resolution.
 */
const BACK_WITHIN_MS = 9_000;
const LOOK_EVERY_MS = 1_000;

export type RecordedScreen = 'there' | 'away' | 'gone';

/** Reports when the recorded screen goes away or comes back, and when it has been away for too long. */
export function watchRecordedScreen(
  source: CaptureSource | null,
  displays: Pick<Displays, 'all' | 'onChange'>,
  tell: (screen: RecordedScreen) => void,
  isPaused: () => boolean,
): Unsubscribe {
  // A recorded window just moves to another screen, and only the desktop knows which screen it shares.
  if (source?.kind !== 'screen' || source.desktopAsks) return () => {};
  let isThere = true;
  let waiting: NodeJS.Timeout | undefined;

  /**
   * During a pause, nobody needs the screen. A projector may be off for the whole break between two lessons, and needs
   * some time afterwards.
   */
  function waitForIt(leftMs = BACK_WITHIN_MS) {
    if (leftMs <= 0) return tell('gone');
    waiting = setTimeout(() => waitForIt(isPaused() ? BACK_WITHIN_MS : leftMs - LOOK_EVERY_MS), LOOK_EVERY_MS);
  }

  function look() {
    const isThereNow = displays.all().some(({ id }) => id === source?.displayId);
    if (isThereNow === isThere) return;
    isThere = isThereNow;
    clearTimeout(waiting);
    if (!isThere) waitForIt();
    tell(isThere ? 'there' : 'away');
  }

  const forgetDisplays = displays.onChange(look);
  return () => {
    forgetDisplays();
    clearTimeout(waiting);
  };
}
