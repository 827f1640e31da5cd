import { createSocket, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';
import { expect, onTestFinished, test, vi } from 'vitest';
import { announce } from './announcements';

vi.mock('node:os', { spy: true });

/** Puts this computer into these networks. Each address that begins with 127 really belongs to it. */
function joinNetworks(...addresses: string[]) {
  const infos = addresses.map((address) => ({ address, family: 'IPv4', internal: false }) as NetworkInterfaceInfo);
  vi.mocked(networkInterfaces).mockReturnValue(Object.fromEntries(infos.map((info, index) => [index, [info]])));
}

async function listen(port: number): Promise<Socket> {
  const socket = createSocket({ type: 'udp4', reuseAddr: true });
  onTestFinished(() => void socket.close());
  socket.bind(port);
  await once(socket, 'listening');
  return socket;
}

test('announces the receiver in each network with its address there, also after the networks change', async () => {
  const heard = new Set<string>();
  const id = 'desktop-of-this-test';
  const beacons = await listen(18_787);
  beacons.on('message', (message, from) => {
    const news = JSON.parse(message.toString());
    if (news.id === id) heard.add(`beacon from ${from.address}: ${news.host}:${news.port}`);
  });
  const multicast = await listen(5353);
  multicast.addMembership('224.0.0.251', '127.0.0.1');
  multicast.on('message', (message, from) => {
    // The last record ends with the address.
    if (message.includes('_tavlo-sync')) heard.add(`multicast from ${from.address}: ${message.subarray(-4).join('.')}`);
  });
  const inEach = (...addresses: string[]) =>
    addresses.flatMap((at) => [`beacon from ${at}: ${at}:4000`, `multicast from ${at}: ${at}`]).sort();

  // The second network has just gone, so its sockets fail.
  joinNetworks('127.1.0.1', '192.0.2.77', '127.2.0.1');
  onTestFinished(announce(id, 4000));
  await vi.waitFor(() => expect([...heard].sort()).toEqual(inEach('127.1.0.1', '127.2.0.1')), 5_000);

  joinNetworks('127.2.0.1', '127.3.0.1');
  await vi.waitFor(() => expect([...heard]).toEqual(expect.arrayContaining(inEach('127.3.0.1'))), 5_000);
  heard.clear();
  await vi.waitFor(() => expect([...heard].sort()).toEqual(inEach('127.2.0.1', '127.3.0.1')), 5_000);
});
