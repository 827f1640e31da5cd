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
/** How many bytes may arrive before the free disk space is checked again. */
const LOOK_EVERY_BYTES = 64 * 1024 * 1024;

type Connection = { socket: Socket; isPaired: boolean };

type Outside = {
  /** The id of this installation, by which phones recognise it. */
  desktopId: () => string;
  /** Returns the key of a paired phone. */
  keyOf: (deviceId: string) => Buffer | null;
  /**
   * Called before a file arrives. Returns a function that takes over the complete file, and the key of a phone that was
   * just paired. Both throw if the file can't be kept, and the phone then keeps its own.
   */
  accept: () => (header: PhoneTransferHeader, path: string, newKey: Buffer | null) => Promise<unknown>;
  now?: () => number;
};

/**
 * Receives recordings from phones on the same network. From senders that aren't paired, nothing is written to the disk.
 */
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

  /** Returns the key for a transfer, or null. After too many wrong codes, no new phone can be paired for a while. */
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
          // Check again, because others write to this disk too, and only the end of the file proves who sends it.
          if (unlooked > LOOK_EVERY_BYTES) requireRoom(0);
          unlooked %= LOOK_EVERY_BYTES;
        });
        if (!isWhole) return reply({ ok: false, error: 'truncated' });
        await file.writeFile(unpacker.end());
        // As soon as we confirm the file, the phone may delete its own.
        await file.sync();
      } finally {
        await file.close();
      }
      const header = parseHeader(line);
      if (!header) return reply({ ok: false, error: 'bad header' });
      // The phone sends nothing while its recording is being stored, and a long one takes minutes.
      socket.setTimeout(0);
      await takeOver(header, path, found.isNew ? found.key : null);
      reply({ ok: true });
    } finally {
      await rm(path, { force: true });
    }
  }

  /**
   * Makes room for a new connection by closing one that isn't paired. Otherwise idle connections could keep the phones
   * away.
   */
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
      // Without an answer, the phone keeps its recording. Failures of unpaired senders aren't logged, because they
      // could fill the log.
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

    /** Accepts no new connections. A file that is arriving is still received. */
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
