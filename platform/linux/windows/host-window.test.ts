import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { eventMask, type XDisplay, type XEvent } from 'x11';
import { openTestDisplay } from '../../../tests/display';
import { atom, createXLink, sendRequest } from '../x11/x-link';
import { createHostWindows } from './host-windows';

/** While one program has grabbed the X server, the requests of all others wait. */
const GRAB_SERVER = Buffer.from([36, 0, 1, 0]);
const UNGRAB_SERVER = Buffer.from([37, 0, 1, 0]);
const IGNORED = { move() {}, resize() {}, focus() {}, minimize() {}, closeAsked() {}, pointer() {} };

test('removes the frame of a window and adds it again, even if the window manager is busy', async () => {
  const display = await openTestDisplay();
  const link = createXLink();
  try {
    const hosts = await createHostWindows(link, { noticeText: 'none', inWayland: false });
    const options = { title: 'Tavlo', background: 0, placed: true, listed: true, resizable: true, minimum: null };
    const off = { unmanaged: false, frameless: false, above: false, transparent: false };
    const host = hosts.create({ ...options, ...off, bounds: { x: 100, y: 100, width: 300, height: 200 } }, IGNORED);

    const X = (await link.open())?.client;
    if (!X) throw new Error('There is no display.');
    const frameSize = await atom(X, '_NET_FRAME_EXTENTS');
    const frameChanged = vi.fn();
    X.on('event', ({ name, atom: property }: XEvent) => {
      if (name === 'PropertyNotify' && property === frameSize) frameChanged();
    });
    host.show({ focus: false });
    await vi.waitFor(() => expect(frameChanged).toHaveBeenCalled(), 10_000);

    frameChanged.mockClear();
    sendRequest(X, GRAB_SERVER);
    host.renewFrame();
    await wait(1_000);
    sendRequest(X, UNGRAB_SERVER);
    await vi.waitFor(() => expect(frameChanged).toHaveBeenCalledTimes(2), 10_000);
  } finally {
    link.close();
    display.close();
  }
});

test('shows the recording bar in its place again if KDE moves it to the corner and gives it a frame', async () => {
  const display = await openTestDisplay({ windowManager: false });
  const link = createXLink();
  try {
    const hosts = await createHostWindows(link, { noticeText: 'none', inWayland: true });
    const options = { title: 'Tavlo', background: 0, placed: true, listed: false, resizable: false, minimum: null };
    const bar = { unmanaged: true, frameless: true, above: true, transparent: true };
    const bounds = { x: 300, y: 600, width: 448, height: 72 };
    const host = hosts.create({ ...options, ...bar, bounds }, IGNORED);

    const { client: X, screen } = (await link.open()) as XDisplay;
    const page = X.AllocID();
    X.CreateWindow(page, screen[0]?.root ?? 0, 0, 0, 448, 72, 0, 0, 1, 0, {});
    await X.sync();
    host.hold(page);
    host.setBoxes([0, 0, 448, 72]);
    const changes = new Set<string>();
    X.on('event', ({ name, x, y }: XEvent) => changes.add(name === 'ConfigureNotify' ? `at ${x}, ${y}` : name));
    X.ChangeWindowAttributes(host.id, { eventMask: eventMask.StructureNotify ?? 0 });
    host.show({ focus: false });
    await vi.waitFor(() => expect(changes).toContain('MapNotify'), 10_000);

    changes.clear();
    X.ConfigureWindow(host.id, { x: 0, y: 0 });
    // KDE only removes the frame when the window is hidden.
    const shownAgain = ['at 0, 0', 'UnmapNotify', 'at 300, 600', 'MapNotify'];
    await vi.waitFor(() => expect([...changes]).toEqual(shownAgain), 10_000);
  } finally {
    link.close();
    display.close();
  }
});
