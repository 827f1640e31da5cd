import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { XEvent } from 'x11';
import { openTestDisplay } from '../../../tests/display';
import { atom, createXLink, sendRequest } from '../x11/x-link';
import { createHostWindows } from './host-windows';

/** While one program has grabbed the X server, the requests of all others wait. */
const GRAB_SERVER = Buffer.from([36, 0, 1, 0]);
const UNGRAB_SERVER = Buffer.from([37, 0, 1, 0]);

test('removes the frame of a window and adds it again, even if the window manager is busy', async () => {
  const display = await openTestDisplay();
  const link = createXLink();
  try {
    const hosts = await createHostWindows(link, { noticeText: 'none', inWayland: false });
    const options = { title: 'Tavlo', background: 0, placed: true, listed: true, resizable: true, minimum: null };
    const off = { unmanaged: false, frameless: false, above: false, transparent: false };
    const ignored = { move() {}, resize() {}, focus() {}, minimize() {}, closeAsked() {}, pointer() {} };
    const host = hosts.create({ ...options, ...off, bounds: { x: 100, y: 100, width: 300, height: 200 } }, ignored);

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
