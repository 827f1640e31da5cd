import type { Bus } from './bus';

/** The service through which programs can do things that affect the whole session, like recording the screen. */
export const PORTAL = { to: 'org.freedesktop.portal.Desktop', path: '/org/freedesktop/portal/desktop' };

/** Reads a property of one of the portal's interfaces; null if the desktop doesn't have that interface. */
export async function readPortal(
  bus: Bus,
  { of, name, to = PORTAL.to, timeoutMs }: { of: string; name: string; to?: string; timeoutMs?: number },
): Promise<unknown> {
  const properties = { ...PORTAL, to, interface: 'org.freedesktop.DBus.Properties', member: 'Get' };
  const [value] = await bus
    .call({ ...properties, signature: 'ss', body: [of, name], ...(timeoutMs && { timeoutMs }) })
    .catch(() => [null]);
  return value;
}

type Question = { interface: string; member: string; signature: string; body: unknown[]; timeoutMs?: number };

type Answer = { agreed: boolean; results: Record<string, unknown> };

/** Makes the desktop ask the user, without a time limit. Rejects if the desktop doesn't support the question. */
export function askPortal(bus: Bus, question: Question): Promise<Answer> {
  return new Promise((resolve, reject) => {
    let request: unknown;
    function end() {
      answered();
      unwatch();
    }
    const answered = bus.on({ interface: 'org.freedesktop.portal.Request', member: 'Response' }, ({ path, body }) => {
      if (path !== request) return;
      const [outcome, results] = body as [number, Answer['results']];
      end();
      resolve({ agreed: outcome === 0, results });
    });
    // If the portal exits, its open question disappears and is never answered.
    const unwatch = bus.watchName(PORTAL.to, (owner) => {
      if (owner || !request) return;
      end();
      resolve({ agreed: false, results: {} });
    });
    bus.call({ ...PORTAL, ...question }).then(
      ([handle]) => {
        request = handle;
      },
      (error) => {
        end();
        reject(error);
      },
    );
  });
}
