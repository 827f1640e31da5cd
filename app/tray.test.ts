import { expect, test, vi } from 'vitest';
import { createTrayKeeper } from './tray';

test('the desktop gets a new menu only when there is something new in it', () => {
  const setMenu = vi.fn();
  let isUp = false;
  const tray = createTrayKeeper({
    platform: { name: 'linux', createTray: () => ({ setMenu, shown: () => true }) } as never,
    state: { appUnlocked: true },
    hotkeys: { hotkeyAccel: () => null } as never,
    recorder: { isUp: () => isUp, trayEntries: () => [] } as never,
    showMainWindow: () => {},
    quit: () => {},
  });
  tray.create('');
  tray.refreshMenu();
  expect(setMenu).toHaveBeenCalledTimes(1);
  isUp = true;
  tray.refreshMenu();
  expect(setMenu).toHaveBeenCalledTimes(2);
});
