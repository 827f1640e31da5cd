import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { openTestDisplay } from '../../../tests/display';
import { createDisplays } from '../x11/displays';
import { createXLink } from '../x11/x-link';
import { createCaptureSources } from './capture-sources';

test('in a Wayland session nothing can be chosen, and the user hears what helps', async () => {
  const display = await openTestDisplay();
  // As the X server of such a session calls its displays.
  execFileSync('xrandr', ['--setmonitor', 'XWAYLAND0', '1280/340x800/211+0+0', 'screen']);
  const displays = await createDisplays(createXLink());
  const { sources } = createCaptureSources(createXLink(), displays);
  await expect(sources({ kinds: ['screen'] })).rejects.toThrow(/choose an Xorg session/);
  displays.close();
  display.close();
});
