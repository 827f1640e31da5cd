import type { Bus } from './bus';

const NETWORK = 'org.freedesktop.NetworkManager';
/** Yes, and probably: a phone's connection is known by its kind. */
const METERED = [1, 3];

export async function isMetered(systemBus: Bus): Promise<boolean> {
  const [metered] = await systemBus
    .call({
      to: NETWORK,
      path: '/org/freedesktop/NetworkManager',
      interface: 'org.freedesktop.DBus.Properties',
      member: 'Get',
      signature: 'ss',
      body: [NETWORK, 'Metered'],
    })
    .catch(() => [0]);
  return METERED.includes(metered as number);
}
