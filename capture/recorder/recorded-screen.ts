import type { CaptureSource, Displays, Unsubscribe } from '../../platform';

/** After a loose cable, a switch, sleep or a new resolution a screen comes back by itself. */
const BACK_WITHIN_MS = 9_000;

export type RecordedScreen = 'there' | 'away' | 'gone';

/** Tells at once when the screen that is recorded is away or back, and when nobody expects it back any more. */
export function watchRecordedScreen(
  source: CaptureSource | null,
  displays: Pick<Displays, 'all' | 'onChange'>,
  tell: (screen: RecordedScreen) => void,
): Unsubscribe {
  // A window moves to another screen, and what the desktop shares is known to the desktop alone.
  if (source?.kind !== 'screen' || source.desktopAsks) return () => {};
  let isThere = true;
  let waiting: NodeJS.Timeout | undefined;

  function look() {
    const isThereNow = displays.all().some(({ id }) => id === source?.displayId);
    if (isThereNow === isThere) return;
    isThere = isThereNow;
    clearTimeout(waiting);
    if (!isThere) waiting = setTimeout(() => tell('gone'), BACK_WITHIN_MS);
    tell(isThere ? 'there' : 'away');
  }

  const forgetDisplays = displays.onChange(look);
  return () => {
    forgetDisplays();
    clearTimeout(waiting);
  };
}
