import type { Push } from '../core/operation';
import type { PlatformWindow } from '../platform';
import { commonPrefixLength } from './caption-lines';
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
      const same = commonPrefixLength(before, lines);
      if (same === before.length && same === lines.length) return;
      shown = { window, lines };
      push(window, 'onLiveTranscript', linesTextLength(lines.slice(0, same)), linesToText(lines.slice(same)));
    },
    /** Called when the window has loaded a new page, which shows nothing yet. */
    forgetShown() {
      shown = { window: null, lines: [] };
    },
  };
}

export const linesToText = (lines: Lines) => (lines.length ? `${lines.join('\n')}\n` : '');

/** Length of the text that `linesToText` makes of these lines. */
export const linesTextLength = (lines: Lines) => lines.reduce((sum, line) => sum + line.length + 1, 0);
