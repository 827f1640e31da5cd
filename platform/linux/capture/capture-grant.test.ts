import { expect, test } from 'vitest';
import type { HostWindows } from '../windows/host-windows';
import type { Monitor } from '../x11/displays';
import { grantCapture } from './capture-grant';

test('does not capture another screen when the chosen one is unplugged', async () => {
  let monitors = [11, 12, 13].map((atom) => ({ atom }) as Monitor);
  const hosts = { hideNotices: () => () => {} } as unknown as HostWindows;
  const source = { id: 'screen:12', kind: 'screen', title: 'Screen 2' } as const;
  const grant = grantCapture(source, { windowName: 'tavlo', monitors: () => monitors, hosts });
  expect(grant.ownBrowserFlags?.[0]).toContain('Screen 2');
  expect(await grant.begin()).toMatchObject({ kind: 'screen' });
  grant.end();
  // The browser would mistake the third screen for the second.
  monitors = monitors.filter(({ atom }) => atom !== 12);
  expect(await grant.begin()).toBeNull();
});
