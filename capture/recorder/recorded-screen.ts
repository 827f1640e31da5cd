import type { CaptureSource, Displays, Unsubscribe } from '../../platform';

/** After a loose cable, a switch, sleep or a new resolution a screen comes back by itself. */
const BACK_WITHIN_MS = 9_000;

/** Tells when the screen that is recorded has been gone for a while, and when it is back after that. */
export function watchRecordedScreen(
  source: CaptureSource | null,
  displays: Pick<Displays, 'all' | 'onChange'>,
  tell: (isThere: boolean) => void,
): Unsubscribe {
  // A window moves to another screen, and what the desktop shares is known to the desktop alone.
  if (source?.kind !== 'screen' || source.desktopAsks) return () => {};
  let isMissed = false;
  let waiting: NodeJS.Timeout | undefined;

  function look() {
    if (!displays.all().some(({ id }) => id === source?.displayId)) {
      waiting ??= setTimeout(() => {
        isMissed = true;
        tell(false);
      }, BACK_WITHIN_MS);
      return;
    }
    clearTimeout(waiting);
    waiting = undefined;
    if (isMissed) tell(true);
    isMissed = false;
  }

  const forgetDisplays = displays.onChange(look);
  return () => {
    forgetDisplays();
    clearTimeout(waiting);
  };
}
