import { createServer } from 'node:net';

const FIRST = 20_000;
const COUNT = 10_000;

/**
 * Finds a port for a server that can't choose a free one itself. It is below the range that systems use for outgoing
 * connections, because any program could take a port of that range before the server starts.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = FIRST + Math.floor(Math.random() * COUNT);
    const probe = createServer();
    const isFree = await new Promise<boolean>((resolve) => {
      probe.once('error', () => resolve(false));
      probe.listen(port, '127.0.0.1', () => resolve(true));
    });
    if (!isFree) continue;
    await new Promise((closed) => probe.close(closed));
    return port;
  }
}
