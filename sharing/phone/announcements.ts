import { createSocket, type Socket } from 'node:dgram';
import { hostname, networkInterfaces } from 'node:os';

/**
 * Lets phones on the same network find this computer. It announces itself every second, by multicast DNS and by
 * broadcast.
 */

const SERVICE = '_tavlo-sync._tcp.local';
const INSTANCE = `Tavlo.${SERVICE}`;
const MULTICAST = { group: '224.0.0.251', port: 5353 };
const BEACON = { group: '255.255.255.255', port: 18787 };
const EVERY_MS = 1000;
const TTL_SECONDS = 120;
const TYPE = { address: 1, pointer: 12, service: 33 };

/** Returns the addresses at which other devices can reach this computer, one for each network that it is in. */
function lanAddresses(): string[] {
  const all = Object.values(networkInterfaces()).flatMap((list) => list ?? []);
  return all.filter(({ family, internal }) => family === 'IPv4' && !internal).map(({ address }) => address);
}

export const lanIPv4 = (): string => lanAddresses()[0] ?? '127.0.0.1';

const uint16 = (...values: number[]) => {
  const bytes = Buffer.alloc(values.length * 2);
  for (const [i, value] of values.entries()) bytes.writeUInt16BE(value, i * 2);
  return bytes;
};

function nameBytes(name: string): Buffer {
  const labels = name.replace(/\.$/, '').split('.');
  return Buffer.concat([
    ...labels.flatMap((label) => [Buffer.from([Buffer.byteLength(label)]), Buffer.from(label)]),
    Buffer.alloc(1),
  ]);
}

function record(owner: string, type: number, data: Buffer): Buffer {
  // Class 1 is the internet. The lifetime has four bytes.
  return Buffer.concat([nameBytes(owner), uint16(type, 1, 0, TTL_SECONDS, data.length), data]);
}

function multicastAnswer(host: string, address: string, port: number): Buffer {
  const target = `${host}.local`;
  return Buffer.concat([
    uint16(0, 0x8400, 0, 3, 0, 0),
    record(SERVICE, TYPE.pointer, nameBytes(INSTANCE)),
    record(INSTANCE, TYPE.service, Buffer.concat([uint16(0, 1, port), nameBytes(target)])),
    record(target, TYPE.address, Buffer.from(address.split('.').map(Number))),
  ]);
}

/** Starts to announce where the receiver listens. Returns a function that stops it. */
export function announce(desktopId: string, port: number): () => void {
  const sockets = new Map<string, [multicast: Socket, beacon: Socket]>();
  function close(host: string) {
    for (const socket of sockets.get(host) ?? []) socket.close();
    sockets.delete(host);
  }

  function openSocket(host: string, ready: (socket: Socket) => void) {
    const socket = createSocket({ type: 'udp4', reuseAddr: true });
    // Without a network, nobody can hear this anyway. The next second tries again.
    socket.on('error', () => close(host));
    // Bind to the local network. Otherwise the messages would take the route to the internet, and with a VPN none of
    // them would reach the phone.
    socket.bind(0, host, () => {
      try {
        ready(socket);
      } catch {
        // Without this option, they still reach the nearest devices.
      }
    });
    return socket;
  }
  function open(host: string) {
    const opened: [Socket, Socket] = [
      openSocket(host, (socket) => socket.setMulticastTTL(255)),
      openSocket(host, (socket) => socket.setBroadcast(true)),
    ];
    sockets.set(host, opened);
    return opened;
  }

  function tell() {
    // The computer may have joined or left networks. The phone can be in any of them.
    const [name, hosts] = [hostname(), lanAddresses()];
    for (const host of sockets.keys()) if (!hosts.includes(host)) close(host);
    const ignored = () => {};
    for (const host of hosts) {
      const [multicast, beacon] = sockets.get(host) ?? open(host);
      multicast.send(multicastAnswer(name, host, port), MULTICAST.port, MULTICAST.group, ignored);
      const news = JSON.stringify({ v: 1, name, host, port, id: desktopId, service: 'tavlo-sync' });
      beacon.send(news, BEACON.port, BEACON.group, ignored);
    }
  }
  tell();
  const timer = setInterval(tell, EVERY_MS).unref();
  return () => {
    clearInterval(timer);
    for (const host of sockets.keys()) close(host);
  };
}
