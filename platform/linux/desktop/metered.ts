import type { Bus } from './bus';

const NETWORK = 'org.freedesktop.NetworkManager';
/** The values for "yes" and "probably". The system guesses from the kind of connection, for example with a phone. */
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
