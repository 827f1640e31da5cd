import { readFile } from 'node:fs/promises';
import {
  createServer,
  type IncomingMessage,
  type RequestListener,
  type RequestOptions,
  request,
  type Server,
} from 'node:http';
import { connect, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { createSerialQueue } from '../core/serial-queue';
import { codeOf, userError } from '../core/user-error';

/**
 * Connections with other programs on this computer. All users of a computer can reach the ports of its loopback
 * interface, and can also take a port that was meant for another program. So whether we are the client or the server,
 * we check that the other end belongs to the user who runs this program. If the system doesn't say, we assume that it
 * does.
 */

const LOOPBACK = '127.0.0.1';
/** How long a program may take to accept a connection. Until then, the system doesn't say whose program it is. */
const ACCEPTS_WITHIN_MS = 10_000;
const ACCEPT_POLL_MS = 5;

type Upgrade = (request: IncomingMessage, socket: Socket, head: Buffer) => void;

export const FORBIDDEN = 'HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n';

/**
 * Creates a server that only answers programs of this user. It must listen on 127.0.0.1. `upgrade` handles the
 * connections that become web sockets.
 */
export function createOwnServer(answer: RequestListener, upgrade?: Upgrade): Server {
  const known = new WeakMap<Socket, Promise<boolean>>();
  const server = createServer(async (request, response) => {
    const { socket } = request;
    const isOwn = known.get(socket) ?? ownerOfOtherEnd(socket).then((owner) => owner === 'us');
    known.set(socket, isOwn);
    if (await isOwn) answer(request, response);
    else response.writeHead(403, { Connection: 'close' }).end();
  });
  if (upgrade) {
    server.on('upgrade', async (request: IncomingMessage, socket: Socket, head: Buffer) => {
      socket.on('error', () => {});
      if ((await ownerOfOtherEnd(socket)) === 'us') upgrade(request, socket, head);
      else socket.end(FORBIDDEN);
    });
  }
  return server;
}

/** Makes `http.request` send nothing to this port until its program is known to belong to this user. */
export const sameUserRequestOptions = (port: number): RequestOptions => ({
  host: LOOPBACK,
  port,
  createConnection({ timeout }, connected) {
    const socket = connect({ host: LOOPBACK, port, timeout });
    const fail = (error: Error) => {
      socket.destroy();
      connected(error, socket);
    };
    socket.once('error', fail);
    socket.once('connect', async () => {
      let owner = await ownerOfOtherEnd(socket);
      for (const end = Date.now() + ACCEPTS_WITHIN_MS; owner === 'nobody' && Date.now() < end; ) {
        await wait(ACCEPT_POLL_MS);
        owner = await ownerOfOtherEnd(socket);
      }
      // The other end may hang up before we have checked it. Without this error, the caller would wait forever.
      if (socket.destroyed) return fail(userError('HUNG_UP', `The program on port ${port} has hung up.`));
      socket.off('error', fail);
      if (owner === 'us') connected(null, socket);
      else fail(userError('FOREIGN_PROGRAM', `Port ${port} does not belong to a program of this user.`));
    });
    return undefined;
  },
});

/** Whether another user of this computer has taken the port. */
export const isTakenByOthers = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    request(sameUserRequestOptions(port), (answer) => {
      answer.destroy();
      resolve(false);
    })
      .on('error', (error) => resolve(codeOf(error) === 'FOREIGN_PROGRAM'))
      .end();
  });

type Owner = 'us' | 'somebody else' | 'nobody';

async function ownerOfOtherEnd({ localAddress, localPort, remoteAddress, remotePort }: Socket): Promise<Owner> {
  const us = process.getuid?.();
  if (process.platform !== 'linux' || us === undefined) return 'us';
  // Other addresses of the loopback interface have their own ports.
  if (localAddress !== LOOPBACK || remoteAddress !== LOOPBACK) return 'somebody else';
  const users = await usersOfConnections();
  if (!users) return 'us';
  const user = users.get(connectionName(remotePort, localPort));
  if (user === undefined) return 'nobody';
  return user === us || user === 0 ? 'us' : 'somebody else';
}

const connectionName = (from = 0, to = 0) => `${from} > ${to}`;

const inTurn = createSerialQueue();
let nextReading: ReturnType<typeof readConnections> | null = null;

/** Reading the list takes long if it has thousands of connections, so all callers that are waiting share one result. */
function usersOfConnections() {
  nextReading ??= inTurn(() => {
    nextReading = null;
    return readConnections();
  });
  return nextReading;
}

/**
 * Maps the ends of connections to the users who own them. The system lists each connection twice, once from each end.
 * An end that is closed or not accepted yet has no open file and seems to belong to root, so it is left out. Null if
 * there is no list.
 */
async function readConnections(): Promise<Map<string, number> | null> {
  const lists = await Promise.all(
    ['tcp', 'tcp6'].map((name) => readFile(`/proc/self/net/${name}`, 'utf8').catch(() => '')),
  );
  if (!lists.some(Boolean)) return null;
  const rows = lists
    .join('')
    .matchAll(/^ *\d+: \w*0100007F:(\w+) \w*0100007F:(\w+) \S+ \S+ \S+ \S+ +(\d+) +\d+ +[1-9]/gm);
  return new Map(
    [...rows].map(([, from = '', to = '', user]) => [
      connectionName(Number.parseInt(from, 16), Number.parseInt(to, 16)),
      Number(user),
    ]),
  );
}
