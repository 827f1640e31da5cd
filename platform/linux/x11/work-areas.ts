import type { XClient } from 'x11';
import type { Rectangle, Size } from '../../index';
import { overlap } from '../../overlap';
import { atom, reply } from './x-link';
import { readProperty, readUint32List } from './x-properties';

/**
 * Returns which part of each monitor the desktop's panels leave free. `_NET_WORKAREA` isn't enough for several
 * monitors, because it is a single rectangle for all of them. KDE ignores the panel of a small monitor there, and Xfce
 * subtracts its height from the large monitor as well.
 */
export async function readWorkAreas(X: XClient, root: number, monitors: Rectangle[]): Promise<Rectangle[]> {
  const read = async (window: number, name: string) =>
    readUint32List(await readProperty(X, window, await atom(X, name)));
  const screen = await reply<Size>((answered) => X.GetGeometry(root, answered));
  if (monitors.length > 1) {
    // Set by GNOME and related desktops, whose panels don't have to be windows.
    const own = rectanglesIn(await read(root, '_GTK_WORKAREAS_D0'));
    if (own.length > 0) return monitors.map((monitor) => within(monitor, own));

    const windows = await read(root, '_NET_CLIENT_LIST');
    const struts = await Promise.all(windows.map((window) => read(window, '_NET_WM_STRUT_PARTIAL')));
    if (struts.some(({ length }) => length > 0)) {
      return monitors.map((monitor) => withoutPanels(monitor, struts, screen));
    }
  }
  const [shared] = rectanglesIn(await read(root, '_NET_WORKAREA'));
  const [desktopWidth] = await read(root, '_NET_DESKTOP_GEOMETRY');
  return monitors.map((monitor) => within(monitor, shared ? [correctKdeWorkArea(shared, screen, desktopWidth)] : []));
}

/**
 * Corrects a work area from KDE. After the scale has changed in Wayland, KDE keeps reporting the work area and the size
 * of the desktop in pixels of the old scale. As soon as a panel changes, the work area is right again, but the desktop's
 * size isn't. So there are two candidates: the area as reported, and the area converted to the new scale. The larger one
 * that fits on the screen is right.
 */
export function correctKdeWorkArea(
  { x, y, width, height }: Rectangle,
  screen: Size,
  desktopWidth = screen.width,
): Rectangle {
  const toNewScale = screen.width / desktopWidth;
  const [largest] = [1, toNewScale]
    .map((factor) => {
      const times = (length: number) => Math.round(length * factor);
      return { x: times(x), y: times(y), width: times(width), height: times(height) };
    })
    // Allows for rounding.
    .filter((area) => area.width <= screen.width + 1 && area.height <= screen.height + 1)
    .sort((one, other) => other.width - one.width);
  return largest ?? { x, y, width, height };
}

function rectanglesIn(words: number[]): Rectangle[] {
  const found: Rectangle[] = [];
  for (let at = 0; at + 4 <= words.length; at += 4) {
    const [x = 0, y = 0, width = 0, height = 0] = words.slice(at);
    found.push({ x, y, width, height });
  }
  return found;
}

/** Cuts a monitor to these areas. An area that doesn't overlap with the monitor belongs to another one. */
const within = (monitor: Rectangle, areas: Rectangle[]) =>
  areas.reduce((free, area) => overlap(free, area) ?? free, monitor);

/**
 * Returns a monitor without its panels. A panel belongs to all monitors that it overlaps with. Its size includes the
 * space between the panel and the edge of the whole screen.
 */
export function withoutPanels(monitor: Rectangle, struts: number[][], screen: Size): Rectangle {
  const strips = struts.flatMap((strut) => stripsOf(strut, screen));
  return within(
    monitor,
    strips.filter(({ taken }) => overlap(monitor, taken)).map(({ free }) => free),
  );
}

/**
 * Converts the values of a panel to rectangles. They say how far it reaches from the left, right, upper and lower edge
 * of the whole screen, and where it begins and ends along each edge.
 */
function stripsOf(strut: number[], { width, height }: Size) {
  const [left = 0, right = 0, top = 0, bottom = 0, ...ranges] = strut;
  const [leftFrom = 0, leftTo = 0, rightFrom = 0, rightTo = 0, topFrom = 0, topTo = 0, bottomFrom = 0, bottomTo = 0] =
    ranges;
  const box = (x: number, y: number, toX: number, toY: number) => ({ x, y, width: toX - x, height: toY - y });
  return [
    { taken: box(0, leftFrom, left, leftTo + 1), free: box(left, 0, width, height) },
    { taken: box(width - right, rightFrom, width, rightTo + 1), free: box(0, 0, width - right, height) },
    { taken: box(topFrom, 0, topTo + 1, top), free: box(0, top, width, height) },
    { taken: box(bottomFrom, height - bottom, bottomTo + 1, height), free: box(0, 0, width, height - bottom) },
  ];
}
