import type { Tray } from '../../index';
import type { XLink } from '../x11/x-link';
import type { Bus } from './bus';
import { createDockedIcon } from './docked-icon';
import { createStatusNotifier } from './status-notifier';

const BUS_ANSWERS_WITHIN_MS = 1_500;

/**
 * The tray icon, in the form that the user's panel supports, or nothing if there is no panel. `shown` says whether the
 * user can see it now. If not, the only way back to a hidden window is to start the program again.
 */
export function createTray(
  { sessionBus, x }: { sessionBus: Bus; x: XLink },
  options: { iconPath: string; tooltip: string; onClick: () => void },
): Tray {
  let onBus = false;
  let docked = false;
  const icon = createDockedIcon(x, {
    ...options,
    onShown: (shown) => {
      docked = shown;
    },
  });
  const notifier = createStatusNotifier(sessionBus, {
    ...options,
    onShown: (shown) => {
      onBus = shown;
      // Some panels support both forms, and would show two icons.
      icon.want(!shown);
    },
  });
  // Without a session bus, `onShown` is never called.
  const noAnswer = setTimeout(() => icon.want(!onBus), BUS_ANSWERS_WITHIN_MS);

  return {
    setMenu(items) {
      notifier.setMenu(items);
      icon.setMenu(items);
    },
    setTooltip: notifier.setTooltip,
    remove() {
      clearTimeout(noAnswer);
      notifier.remove();
      icon.remove();
    },
    shown: () => onBus || docked,
  };
}
