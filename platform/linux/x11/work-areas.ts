import type { XClient } from 'x11';
import type { Rectangle, Size } from '../../index';
import { overlap } from '../../overlap';
import { atom, reply } from './x-link';
import { readProperty, wordsOf } from './x-properties';

/**
 * What the desktop's panels leave free of each monitor. `_NET_WORKAREA` is one rectangle for all monitors together: KDE
 * leaves the panel of a small one out of it, and Xfce takes its height from the large one as well.
 */
export async function readWorkAreas(X: XClient, root: number, monitors: Rectangle[]): Promise<Rectangle[]> {
  const read = async (window: number, name: string) => wordsOf(await readProperty(X, window, await atom(X, name)));
  const screen = await reply<Size>((answered) => X.GetGeometry(root, answered));
  if (monitors.length > 1) {
    // Of GNOME and its relatives, whose panels need not be windows.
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
  return monitors.map((monitor) => within(monitor, shared ? [inPixels(shared, screen, desktopWidth)] : []));
}

/**
 * After a new scale in Wayland, KDE goes on telling the work area and the size of the desktop in pixels of the one before.
 * Once a panel changes, the area alone is right again: of both readings, the larger one that fits on the screen.
 */
export function inPixels({ x, y, width, height }: Rectangle, screen: Size, desktopWidth = screen.width): Rectangle {
  const [largest] = [1, screen.width / desktopWidth]
    .map((factor) => {
      const times = (length: number) => Math.round(length * factor);
      return { x: times(x), y: times(y), width: times(width), height: times(height) };
    })
    // Half a pixel more is rounded up.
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

/** Areas that have nothing in common with it belong to other monitors. */
const within = (monitor: Rectangle, areas: Rectangle[]) =>
  areas.reduce((free, area) => overlap(free, area) ?? free, monitor);

/** A panel belongs to the monitors that it covers in part. It also counts what lies between it and its edge. */
export function withoutPanels(monitor: Rectangle, struts: number[][], screen: Size): Rectangle {
  const strips = struts.flatMap((strut) => stripsOf(strut, screen));
  return within(
    monitor,
    strips.filter(({ taken }) => overlap(monitor, taken)).map(({ free }) => free),
  );
}

/** How far it reaches from the left, right, upper and lower edge of the whole screen, and from where to where there. */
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
