/*
 * Tests the bus client against a daemon that all tests here share. The first test stops and
 * restarts that daemon between calls, the second sends values through it and back, and the last
 * only parses addresses. Tests that take the player's name close their connection at the end,
 * which frees the name for the next one.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { eventually, startBus } from '../../../tests/desktop';
import { type Bus, createBus, sessionBusSocket, variant } from './bus';

let daemon: Awaited<ReturnType<typeof startBus>>;
beforeAll(async () => {
  daemon = await startBus();
});
afterAll(() => daemon.stop());

const PLAYER = 'org.example.Player';
const takeName = (bus: Bus) =>
  bus.call({
    to: 'org.freedesktop.DBus',
    path: '/',
    interface: 'org.freedesktop.DBus',
    member: 'RequestName',
    signature: 'su',
    body: [PLAYER, 0],
  });

test('keeps listeners when the bus goes away and comes back, but calls fail in between', async () => {
  const caller = createBus(daemon.socket);
  const service = createBus(daemon.socket);
  const owners: (string | null)[] = [];
  const played: unknown[] = [];
  caller.watchName(PLAYER, (owner) => owners.push(owner));
  caller.on({ interface: PLAYER, member: 'Played' }, ({ body }) => played.push(body[0]));
  // Served before the name is taken, so a call to that name already finds the object.
  const player = service.serve('/player', {
    [PLAYER]: {
      methods: {
        Play: { takes: 's', gives: 's', run: (name: string) => [`now ${name}`] },
        Stop: { run: () => undefined },
      },
      signals: { Played: 's' },
    },
  });
  const play = (member = 'Play') =>
    caller.call({ to: PLAYER, path: '/player', interface: PLAYER, member, signature: 's', body: ['a tune'] });

  await takeName(service);
  expect(await play()).toEqual(['now a tune']);
  await expect(play('Rewind')).rejects.toMatchObject({ code: 'org.freedesktop.DBus.Error.UnknownMethod' });

  await daemon.kill();
  await expect(play()).rejects.toMatchObject({ code: 'BUS_UNAVAILABLE' });
  expect(await eventually(() => owners.at(-1) === null)).toBe(true);

  await daemon.start();
  // A name belongs to a connection, so the service must take it again. The object at `/player` is
  // still served without another call to `serve`.
  await takeName(service);
  // The owner is the unique name of a connection, and those begin with a colon.
  expect(await eventually(() => owners.at(-1))).toMatch(/^:/);
  player.emit(PLAYER, 'Played', 'a tune');
  expect(await eventually(() => played.length)).toBe(1);
  caller.close();
  service.close();
});

// The numbers sit near or beyond limits: 65,535 is the largest `q`, and 4,000,000,000 does not fit
// a signed `i`. The 100,000 bytes force the writer's buffer to grow, and the 2 after them shows
// that the position is still right.
test.each<[gives: string, sent: unknown[], received?: unknown[]]>([
  ['ybnqiuxtd', [7, true, -2, 65_535, -70_000, 4_000_000_000, -(2 ** 40), 2 ** 50, 0.5]],
  ['sog', ['Łódź 🎬', '/a/b', 'a{sv}']],
  ['yayy', [1, Buffer.alloc(100_000, 7), 2]],
  ['a(yx)ai', [[], [1, 2]]],
  ['ya{s(iay)}', [1, { '': [3, Buffer.from('x')], b: [4, Buffer.alloc(0)] }]],
  ['va{sv}', [variant('(sv)', ['a', variant('u', 1)]), { b: variant('as', ['c']) }], [['a', 1], { b: ['c'] }]],
  // The bus would disconnect a program that sends this text unchanged.
  ['s', ['a title\0'], ['a title']],
])('values of the type %s arrive as they were sent', async (gives, sent, received = sent) => {
  const bus = createBus(daemon.socket);
  await takeName(bus);
  bus.serve('/player', { [PLAYER]: { methods: { Echo: { gives, run: () => sent } } } });
  expect(await bus.call({ to: PLAYER, path: '/player', interface: PLAYER, member: 'Echo' })).toEqual(received);
  bus.close();
});

// The second address skips the `tcp` entry, decodes `%20` to a space and marks the abstract socket
// with a null character.
test.each([
  ['unix:path=/run/user/1000/bus,guid=1f', '/run/user/1000/bus'],
  ['tcp:host=localhost,port=1;unix:abstract=/tmp/dbus-X%20Y,guid=1f', '\0/tmp/dbus-X Y'],
  ['', null],
])('the address %j means the socket %j', (address, socket) => {
  expect(sessionBusSocket({ DBUS_SESSION_BUS_ADDRESS: address })).toBe(socket);
});
