import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { open, rm } from 'node:fs/promises';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { workingFolder } from '../../core/working-folder';
import { safeFileId } from '../../library/safe-file-id';
import { announce, lanIPv4 } from './announcements';
import { requireRoom } from './disk-room';
import { mediaExtension } from './phone-items';
import {
  createUnpacker,
  derivePairKey,
  type PhoneTransferHeader,
  parseHeader,
  randomCode,
  readFramed,
  SHORTEST_BODY,
} from './phone-wire';

export type PhoneReceiverStatus = { on: boolean; code: string; port: number; host: string; id: string; name: string };

const IDLE_MS = 60_000;
const CONNECTIONS_AT_MOST = 8;
const WRONG_CODES_AT_MOST = 20;
const PAUSE_MS = 60_000;
/** How often the disk is looked at while a file arrives. */
const LOOK_EVERY_BYTES = 64 * 1024 * 1024;

type Connection = { socket: Socket; isPaired: boolean };

type Outside = {
  /** Of this installation; phones know it by this. */
  desktopId: () => string;
  /** The key of a paired phone. */
  keyOf: (deviceId: string) => Buffer | null;
  /**
   * Asked before a file comes; the answer takes it over when it has arrived whole, with the key of a phone that has just
   * been paired. Both fail when it can't be kept: the phone then keeps its own.
   */
  accept: () => (header: PhoneTransferHeader, path: string, newKey: Buffer | null) => Promise<unknown>;
  now?: () => number;
};

/** Receives recordings from phones on the same network. Whoever isn't paired gets nothing onto the disk. */
export function createReceiver({ desktopId, keyOf, accept, now = Date.now }: Outside) {
  let server: Server | null = null;
  let code = '';
  let port = 0;
  let silence = () => {};
  const wrong = { count: 0, until: 0 };
  /** Oldest first. */
  const served = new Set<Connection>();

  const status = (): PhoneReceiverStatus => ({
    on: server !== null,
    code,
    port,
    host: lanIPv4(),
    id: desktopId(),
    name: hostname(),
  });

  /** The key for a transfer, or none. Guessing is ended after a few attempts. */
  function keyFor({ code: given, deviceId }: PhoneTransferHeader): { key: Buffer; isNew: boolean } | null {
    const known = keyOf(String(deviceId ?? ''));
    const isGuessing = now() < wrong.until;
    if (given && given === code && !isGuessing) return { key: derivePairKey(code, desktopId()), isNew: true };
    if (known) return { key: known, isNew: false };
    if (given && !isGuessing) {
      wrong.count += 1;
      if (wrong.count >= WRONG_CODES_AT_MOST) Object.assign(wrong, { count: 0, until: now() + PAUSE_MS });
    }
    return null;
  }

  async function receive(connection: Connection) {
    const { socket } = connection;
    const reply = (answer: { ok: boolean; error?: string }) => {
      socket.setTimeout(IDLE_MS);
      socket.end(`${JSON.stringify(answer)}\n`);
    };
    const framed = await readFramed(socket);
    if ('error' in framed) return reply({ ok: false, error: framed.error });

    const { header: facts, line } = framed;
    const { bytes } = facts;
    const found = keyFor(facts);
    if (!found) {
      const isWhole = await framed.take(async () => {});
      return reply({ ok: false, error: isWhole ? 'bad code' : 'truncated' });
    }
    if (bytes < SHORTEST_BODY) return socket.destroy();
    connection.isPaired = true;
    const takeOver = accept();
    requireRoom(bytes);

    const id = safeFileId(String(facts.id ?? '') || String(now()));
    const name = `tavlo-phone-${id}-${randomBytes(6).toString('hex')}${mediaExtension(String(facts.fileName ?? ''))}`;
    const path = join(workingFolder(), name);
    try {
      const file = await open(path, 'wx', 0o600);
      try {
        const unpacker = createUnpacker(found.key, bytes);
        let unlooked = 0;
        const isWhole = await framed.take(async (piece) => {
          await file.writeFile(unpacker.add(piece));
          unlooked += piece.length;
          // Others write as well, and who sends is certain only at the end.
          if (unlooked > LOOK_EVERY_BYTES) requireRoom(0);
          unlooked %= LOOK_EVERY_BYTES;
        });
        if (!isWhole) return reply({ ok: false, error: 'truncated' });
        await file.writeFile(unpacker.end());
        // The phone may delete its own as soon as it hears that we have it.
        await file.sync();
      } finally {
        await file.close();
      }
      const header = parseHeader(line);
      if (!header) return reply({ ok: false, error: 'bad header' });
      // The phone is silent while its recording is stored, and a long one takes minutes.
      socket.setTimeout(0);
      await takeOver(header, path, found.isNew ? found.key : null);
      reply({ ok: true });
    } finally {
      await rm(path, { force: true });
    }
  }

  /** Whoever only holds a connection must not keep the phones away. */
  function makeRoom(): boolean {
    if (served.size < CONNECTIONS_AT_MOST) return true;
    const stranger = [...served].find(({ isPaired }) => !isPaired);
    stranger?.socket.destroy();
    return stranger !== undefined && served.delete(stranger);
  }

  function serve(socket: Socket) {
    socket.on('error', () => {});
    if (!makeRoom()) return socket.destroy();
    const connection = { socket, isPaired: false };
    served.add(connection);
    socket.on('close', () => served.delete(connection));
    socket.setTimeout(IDLE_MS, () => socket.destroy());
    receive(connection).catch((error) => {
      // Without an answer the phone keeps its recording. Of strangers nothing is noted, or they could fill the log.
      if (connection.isPaired) console.warn('tavlo: phone-sync file', error);
      socket.destroy();
    });
  }

  return {
    status,

    async start(): Promise<PhoneReceiverStatus> {
      if (server) return status();
      const starting = createServer({ allowHalfOpen: true }, serve);
      server = starting;
      code = randomCode();
      starting.on('error', (error) => console.warn('tavlo: phone-sync', error));
      starting.listen(0, '0.0.0.0');
      await once(starting, 'listening');
      if (server !== starting) return status();
      port = (starting.address() as AddressInfo).port;
      silence = announce(desktopId(), port);
      return status();
    },

    /** What is arriving goes on to its end. */
    stop(): PhoneReceiverStatus {
      silence();
      silence = () => {};
      server?.close();
      server = null;
      code = '';
      port = 0;
      return status();
    },
  };
}
