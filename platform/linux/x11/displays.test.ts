import { execFileSync } from 'node:child_process';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openTestDisplay, type TestDisplay } from '../../../tests/display';
import { createDisplays, scaleOf } from './displays';
import { createXLink } from './x-link';

let display: TestDisplay;
beforeAll(async () => {
  display = await openTestDisplay();
});
afterAll(() => display.close());

test('follows changes of the displays, and the pointer', async () => {
  const link = createXLink();
  const displays = await createDisplays(link, {});
  expect(displays.all()).toHaveLength(1);
  const changed = vi.fn();
  displays.onChange(changed);
  execFileSync('xrandr', ['--setmonitor', 'Left', '640/170x800/211+0+0', 'screen']);
  execFileSync('xrandr', ['--setmonitor', '*Right', '640/170x800/211+640+0', 'none']);
  execFileSync('xrandr', ['--fb', '1280x800']);
  await vi.waitFor(() => expect(displays.all()).toHaveLength(2), 5_000);
  expect(changed).toHaveBeenCalled();
  expect(displays.primary()).toMatchObject({ name: 'Right', bounds: { x: 640, y: 0, width: 640, height: 800 } });
  expect(displays.nearestTo({ x: -50, y: 900 }).name).toBe('Left');

  execFileSync('xdotool', ['mousemove', '700', '90', 'mousedown', '1']);
  displays.pointer();
  await vi.waitFor(() => expect([displays.pointer(), displays.pointerDown()]).toEqual([{ x: 700, y: 90 }, true]));
  execFileSync('xdotool', ['mouseup', '1']);
  displays.close();
  link.close();
});

test('waits for the scale that GNOME sets on a new X server a moment after its start', async () => {
  // A new server has settings, but no list of windows yet.
  const fresh = await openTestDisplay({ windowManager: false });
  const tell = (dots: number) => execFileSync('xrdb', ['-nocpp', '-merge'], { input: `Xft.dpi: ${dots}\n` });
  tell(96);
  const link = createXLink();
  const starting = createDisplays(link, {});
  setTimeout(tell, 300, 96);
  setTimeout(tell, 350, 192);
  const displays = await starting;
  expect(displays.scale).toBe(2);
  displays.close();
  link.close();
  fresh.close();
});

test.each([
  ['', {}, 1],
  ['Xft.dpi:\t144', {}, 1.5],
  ['Xft.dpi:\t72', {}, 1],
  ['Xft.dpi:\t96', { GDK_SCALE: '2' }, 2],
])('with the resources %j and the environment %j, the scale is %d', (resources, environment, scale) => {
  expect(scaleOf(resources, environment)).toBe(scale);
});
