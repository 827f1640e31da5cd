import type { Push } from '../core/operation';
import type { PlatformWindow } from '../platform';
import { sameAtStart } from './caption-lines';
import type { liveOperations } from './operations';

type Lines = readonly string[];

/** Shows the live text in the main window. All captures share it, so that only changes have to be sent there. */
export function createLiveScreen(
  mainWindow: () => PlatformWindow | null,
  push: Push<typeof liveOperations, PlatformWindow>,
) {
  let shown: { window: PlatformWindow | null; lines: Lines } = { window: null, lines: [] };
  return {
    show(lines: Lines) {
      const window = mainWindow();
      if (!window || window.isDestroyed()) return;
      const before = shown.window === window ? shown.lines : [];
      const same = sameAtStart(before, lines);
      if (same === before.length && same === lines.length) return;
      shown = { window, lines };
      push(window, 'onLiveTranscript', lengthOf(lines.slice(0, same)), asText(lines.slice(same)));
    },
    /** Called when the window has loaded a new page, which shows nothing yet. */
    isNew() {
      shown = { window: null, lines: [] };
    },
  };
}

export const asText = (lines: Lines) => (lines.length ? `${lines.join('\n')}\n` : '');

/** Length of the text that `asText` makes of these lines. */
export const lengthOf = (lines: Lines) => lines.reduce((sum, line) => sum + line.length + 1, 0);
