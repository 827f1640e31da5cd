import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { eventMask, type XEvent } from 'x11';
import { eventually, startBus, startDisplay, startPanel } from '../../../tests/desktop';
import { atom, createXLink } from '../x11/x-link';
import { readProperty, readUint32List, WM_NORMAL_HINTS } from '../x11/x-properties';
import { createBus } from './bus';
import { createTray } from './tray';

let daemon: Awaited<ReturnType<typeof startBus>>;
let desktop: Awaited<ReturnType<typeof startDisplay>>;
let iconPath: string;
beforeAll(async () => {
  [daemon, desktop] = await Promise.all([startBus(), startDisplay()]);
  iconPath = join(daemon.environment.HOME, 'tray.png');
  const blue = { r: 0x33, g: 0x55, b: 0xff, alpha: 1 };
  await sharp({ create: { width: 32, height: 32, channels: 4, background: blue } }).toFile(iconPath);
});
afterAll(() => Promise.all([daemon.stop(), desktop.stop()]));

const MENU = 'com.canonical.dbusmenu';

test('shows the icon and its menu in a panel that starts later', async () => {
  const [own, panelBus] = [createBus(daemon.socket), createBus(daemon.socket)];
  const happened: string[] = [];
  const noted = (what: string) => () => void happened.push(what);
  const tray = createTray(
    { sessionBus: own, x: createXLink('') },
    { iconPath, tooltip: 'Tavlo', onClick: noted('clicked') },
  );
  tray.setMenu([
    { label: 'Record', choose: noted('record') },
    { kind: 'separator' },
    { label: 'Saving_meeting…', enabled: false, choose: noted('saving') },
    { label: 'Quit', choose: noted('quit') },
  ]);
  expect(tray.shown()).toBe(false);

  const items = await startPanel(panelBus);
  expect(await eventually(() => tray.shown())).toBe(true);
  const item = { to: items[0] ?? '' };
  const icon = { ...item, path: '/StatusNotifierItem' };
  const ask = { ...icon, interface: 'org.freedesktop.DBus.Properties', member: 'GetAll', signature: 's' };
  const [look] = (await panelBus.call({ ...ask, body: ['org.kde.StatusNotifierItem'] })) as [Record<string, unknown>];
  const [[width, , pixels]] = look.IconPixmap as [[number, number, Buffer]];
  expect([width, pixels.subarray(0, 4).toString('hex')]).toEqual([24, 'ff3355ff']);

  const menu = { ...item, path: String(look.Menu), interface: MENU };
  const readMenu = async () => {
    const [, layout] = await panelBus.call({ ...menu, member: 'GetLayout', signature: 'iias', body: [0, -1, []] });
    return (layout as [number, object, [number, Record<string, unknown>][]])[2];
  };
  const entries = await readMenu();
  expect(entries.map(([, entry]) => entry)).toEqual([
    { label: 'Record', enabled: true },
    { type: 'separator' },
    { label: 'Saving__meeting…', enabled: false },
    { label: 'Quit', enabled: true },
  ]);

  // The menu changes while it is open. A click must still choose what the user has read there.
  tray.setMenu([
    { label: 'Stop recording', choose: noted('stop') },
    { label: 'Quit', choose: noted('quit') },
  ]);
  const { variant } = await import('./bus');
  for (const [id] of entries) {
    const body = [id, 'clicked', variant('s', ''), 0];
    await panelBus.call({ ...menu, member: 'Event', signature: 'isvu', body });
  }
  const place = { interface: 'org.kde.StatusNotifierItem', member: 'Activate', signature: 'ii', body: [0, 0] };
  await panelBus.call({ ...icon, ...place });
  expect(happened).toEqual(['quit', 'clicked']);

  panelBus.close();
  expect(await eventually(() => !tray.shown())).toBe(true);
  tray.remove();
  own.close();
});

test('puts a small window with its own menu into a panel that embeds windows', async () => {
  const x = createXLink(desktop.display);
  const happened: string[] = [];
  const noted = (what: string) => () => void happened.push(what);
  const tray = createTray(
    { sessionBus: createBus(null), x },
    { iconPath, tooltip: 'Tavlo', onClick: noted('clicked') },
  );
  tray.setMenu([
    { label: 'Saving meeting…', enabled: false, choose: noted('saving') },
    { label: 'Quit', choose: noted('quit') },
  ]);

  const panel = await createXLink(desktop.display).open();
  if (!panel?.screen[0]) throw new Error('No display.');
  const { client } = panel;
  const { root } = panel.screen[0];
  const window = client.AllocID();
  client.CreateWindow(window, root, 100, 100, 24, 24, 0, 0, 1, 0, { eventMask: eventMask.SubstructureNotify ?? 0 });
  client.MapWindow(window);
  const [selection, opcode] = await Promise.all([
    atom(client, '_NET_SYSTEM_TRAY_S0'),
    atom(client, '_NET_SYSTEM_TRAY_OPCODE'),
  ]);
  client.on('event', async ({ name, message_type: type, data }: XEvent) => {
    const icon = name === 'ClientMessage' && type === opcode && data[2];
    if (!icon) return;
    // Like MATE's panel, makes the icon as large as its minimum size.
    const [, , , , , width = 1, height = 1] = readUint32List(await readProperty(client, icon, WM_NORMAL_HINTS));
    client.ReparentWindow(icon, window, 0, 0);
    client.MoveResizeWindow(icon, 0, 0, width, height);
    client.MapWindow(icon);
  });
  client.SetSelectionOwner(window, selection, 0);
  const structure = eventMask.StructureNotify ?? 0;
  client.SendClientMessage(root, root, await atom(client, 'MANAGER'), 32, [0, selection, window], structure);

  expect(await eventually(() => tray.shown())).toBe(true);
  const colour = () => desktop.run('import', '-window', 'root', '-crop', '1x1+110+110', '-depth', '8', 'txt:-');
  expect(await eventually(async () => (await colour()).includes('#3355FF'))).toBe(true);
  await desktop.run('xdotool', 'mousemove', '112', '112', 'click', '1');
  const openMenu = async () => {
    await desktop.run('xdotool', 'mousemove', '112', '112', 'click', '3');
    // The top of the menu is white where the root window was black.
    const menu = () => desktop.run('import', '-window', 'root', '-crop', '1x1+118+116', '-depth', '8', 'txt:-');
    expect(await eventually(async () => (await menu()).includes('#FFFFFF'))).toBe(true);
  };
  await openMenu();
  await desktop.run('xdotool', 'mousemove', '150', '130', 'click', '1', 'mousemove', '150', '160', 'click', '1');
  expect(await eventually(() => happened.length > 1 && happened)).toEqual(['clicked', 'quit']);
  // On a desktop at 200 %, the menu is twice as large.
  vi.stubEnv('GDK_SCALE', '2');
  await openMenu();
  await desktop.run('xdotool', 'mousemove', '150', '210', 'click', '1');
  expect(await eventually(() => happened.length > 2 && happened)).toEqual(['clicked', 'quit', 'quit']);
  vi.unstubAllEnvs();
  tray.remove();
  client.terminate();
  x.close();
});
