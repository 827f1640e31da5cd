import type { Tray } from '../../index';
import type { XLink } from '../x11/x-link';
import type { Bus } from './bus';
import { createDockedIcon } from './docked-icon';
import { createStatusNotifier } from './status-notifier';

const BUS_ANSWERS_WITHIN_MS = 1_500;

/**
 * The tray icon in whichever way the user's panel takes it, and quietly nowhere where there is none. `shown` says
 * whether the user can see it now: without it a hidden window has no way back but a second launch.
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
      // Some panels take both, and two icons would stand there.
      icon.want(!shown);
    },
  });
  // A session without a bus never reports anything.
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
