import type { XClient, XComposite } from 'x11';
import type { Capture, CaptureSource, CaptureSourcePreview, Picture, Rectangle, Size } from '../../index';
import { overlap } from '../../overlap';
import { pictureOf } from '../desktop/pictures';
import { type DisplayWatch, toPoints } from '../x11/displays';
import { reply, type XLink } from '../x11/x-link';
import { atomsFor, readProperty, readUint32List, WM_CLASS, WM_NAME } from '../x11/x-properties';

const VIEWABLE = 2;
const PIXELS = 2;
const AUTOMATIC = 0;
const MOST_ICON_WORDS = 300_000;
const ICON_SIZE = 32;
/** How long a covered window may take to draw itself, when it has got a picture of its own. */
const DRAWS_WITHIN_MS = 120;
const BOUNDS_ARE_FRESH_MS = 8;

const ATOMS = [
  '_GTK_FRAME_EXTENTS',
  '_NET_CLIENT_LIST',
  '_NET_CLIENT_LIST_STACKING',
  '_NET_WM_ICON',
  '_NET_WM_NAME',
  '_NET_WM_PID',
  '_NET_WM_WINDOW_TYPE',
  '_NET_WM_WINDOW_TYPE_DESKTOP',
  '_NET_WM_WINDOW_TYPE_DOCK',
] as const;

type Screen = {
  X: XClient;
  root: number;
  atoms: Record<(typeof ATOMS)[number], number>;
  composite: XComposite | null;
};
type Found = CaptureSource & { xWindow: number };

const xWindowOf = (sourceId: string) => Number(/^window:(\d+)/.exec(sourceId)?.[1]);

export const screenTitle = (index: number, count: number) => (count > 1 ? `Screen ${index + 1}` : 'Entire screen');

/**
 * Lists the screens and windows that can be recorded. Has its own connection, so that pictures of whole screens don't
 * delay anything else.
 */
export function createCaptureSources(
  link: XLink,
  displays: DisplayWatch,
): Pick<Capture, 'sources' | 'windowBounds' | 'windowInPicture'> {
  let opened: Promise<Screen | null> | null = null;
  const places = new Map<number, { bounds: Rectangle | null; readAt: number }>();

  async function open(): Promise<Screen | null> {
    const display = await link.open();
    if (!display) return null;
    const { client: X } = display;
    const atoms = await atomsFor(X, ATOMS);
    const composite = await reply<XComposite>((answered) => X.require('composite', answered)).catch(() => null);
    return { X, root: display.screen[0]?.root ?? 0, atoms, composite };
  }
  const screen = () => {
    opened ??= open();
    return opened;
  };

  const property = ({ X }: Screen, id: number, name: number, words?: number) => readProperty(X, id, name, words);

  function listScreens(): Found[] {
    const monitors = displays.monitors();
    return monitors.map(({ atom: id }, index) => ({
      id: `screen:${id}`,
      kind: 'screen',
      title: screenTitle(index, monitors.length),
      displayId: String(id),
      xWindow: 0,
    }));
  }

  /** Returns the display on which most of a window is. */
  function displayUnder(bounds: Rectangle): string {
    const areaOn = (display: Rectangle) => {
      const shared = overlap(bounds, display);
      return shared ? shared.width * shared.height : 0;
    };
    const [most] = [...displays.all()].sort((one, other) => areaOn(other.bounds) - areaOn(one.bounds));
    return most?.id ?? '';
  }

  async function listWindows(on: Screen, unseen = false): Promise<Found[]> {
    const { atoms, root } = on;
    const listOf = async (name: number) => readUint32List(await property(on, root, name, 4_096));
    const stacked = await listOf(atoms._NET_CLIENT_LIST_STACKING);
    // Some window managers don't report the stacking order until a window has been raised.
    const found = stacked.length > 0 ? stacked : await listOf(atoms._NET_CLIENT_LIST);
    const all = await Promise.all(found.reverse().map((id) => describe(on, id, unseen)));
    return all.filter((one) => one !== null);
  }

  async function describe(on: Screen, id: number, unseen: boolean): Promise<Found | null> {
    const { atoms } = on;
    const [bounds, kinds, title, oldTitle, names, process] = await Promise.all([
      readBounds(on, id),
      property(on, id, atoms._NET_WM_WINDOW_TYPE),
      property(on, id, atoms._NET_WM_NAME),
      property(on, id, WM_NAME),
      property(on, id, WM_CLASS),
      property(on, id, atoms._NET_WM_PID),
    ]);
    const name = title.toString() || oldTitle.toString('latin1');
    const isPanel = readUint32List(kinds).some((kind) =>
      [atoms._NET_WM_WINDOW_TYPE_DESKTOP, atoms._NET_WM_WINDOW_TYPE_DOCK].includes(kind),
    );
    if ((!bounds && !unseen) || !name || isPanel) return null;
    const program = names.toString('latin1').split('\0')[1];
    const [processId] = readUint32List(process);
    return {
      id: `window:${id}`,
      kind: 'window',
      title: name,
      ...(bounds && { displayId: displayUnder(bounds) }),
      xWindow: id,
      ...(program && { program }),
      ...(processId && { processId }),
    };
  }

  /**
   * Returns the part of a window without its shadow, in the window's own pixels. A window without a frame of the window
   * manager draws its own shadow.
   */
  async function readContent(on: Screen, id: number): Promise<{ size: Size; content: Rectangle }> {
    const [{ width, height }, room] = await Promise.all([
      reply<Size>((answered) => on.X.GetGeometry(id, answered)),
      property(on, id, on.atoms._GTK_FRAME_EXTENTS),
    ]);
    const [left = 0, right = 0, top = 0, bottom = 0] = readUint32List(room);
    const content = { x: left, y: top, width: width - left - right, height: height - top - bottom };
    return { size: { width, height }, content };
  }

  /** Returns where the content of a window is; null if the window is closed, hidden or minimised. */
  async function readBounds(on: Screen, id: number): Promise<Rectangle | null> {
    const { X, root } = on;
    try {
      const [{ mapState }, { content }, corner] = await Promise.all([
        reply<Record<string, number>>((answered) => X.GetWindowAttributes(id, answered)),
        readContent(on, id),
        reply<{ destX: number; destY: number }>((answered) => X.TranslateCoordinates(id, root, 0, 0, answered)),
      ]);
      const place = { ...content, x: corner.destX + content.x, y: corner.destY + content.y };
      const bounds = toPoints(place, displays.scale);
      const seen = mapState === VIEWABLE ? bounds : null;
      places.set(id, { bounds: seen, readAt: performance.now() });
      return seen;
    } catch {
      places.set(id, { bounds: null, readAt: performance.now() });
      return null;
    }
  }

  async function drawingOf(on: Screen, source: Found, size: Size): Promise<Picture | null> {
    const { X, root, composite } = on;
    const monitor = displays.monitors().find(({ atom: id }) => source.displayId === String(id));
    let drawable = root;
    let area = monitor?.pixels;
    let pixmap = 0;
    try {
      if (source.kind === 'window') {
        area = (await readContent(on, source.xWindow)).content;
        drawable = source.xWindow;
        if (composite) {
          pixmap = X.AllocID();
          composite.NameWindowPixmap(source.xWindow, pixmap);
          drawable = pixmap;
        }
      }
      if (!area) return null;
      const { x, y, width, height } = area;
      const image = await reply<{ depth: number; data: Buffer }>((answered) =>
        X.GetImage(PIXELS, drawable, x, y, width, height, 0xffff_ffff, answered),
      );
      if (image.depth !== 24 && image.depth !== 32) return null;
      return await pictureOfPixels(image.data, { width, height }, size);
    } catch {
      return null;
    } finally {
      if (pixmap) X.FreePixmap(pixmap);
    }
  }

  async function iconOf(on: Screen, id: number): Promise<Picture | null> {
    const words = readUint32List(await property(on, id, on.atoms._NET_WM_ICON, MOST_ICON_WORDS));
    const icons = iconsIn(words).sort((one, other) => one.size - other.size);
    const icon = icons.find(({ size }) => size >= ICON_SIZE) ?? icons.at(-1);
    if (!icon) return null;
    const { size, pixels } = icon;
    const bytes = Buffer.alloc(size * size * 4);
    pixels.forEach((pixel, index) => {
      bytes.writeUInt32BE(((pixel << 8) | (pixel >>> 24)) >>> 0, index * 4);
    });
    return rawPicture(bytes, { width: size, height: size });
  }

  return {
    async sources({ kinds, thumbnailSize, icons, unseen }) {
      const on = await screen();
      if (!on) return [];
      const screens = kinds.includes('screen') ? listScreens() : [];
      const windows = kinds.includes('window') ? await listWindows(on, unseen) : [];
      const wanted = thumbnailSize && thumbnailSize.width > 0 && thumbnailSize.height > 0 ? thumbnailSize : null;
      const { composite } = on;
      // A window that has its own picture can be read even if others cover it.
      const apart = wanted && composite ? windows : [];
      for (const { xWindow } of apart) composite?.RedirectWindow(xWindow, AUTOMATIC);
      if (apart.length > 0) await new Promise((resolve) => setTimeout(resolve, DRAWS_WITHIN_MS));
      const previews: CaptureSourcePreview[] = [];
      // One after another, because each can be a picture of a whole screen.
      for (const source of [...screens, ...windows]) {
        const { xWindow, ...described } = source;
        previews.push({
          ...described,
          thumbnail: wanted && (await drawingOf(on, source, wanted)),
          icon: icons && xWindow ? await iconOf(on, xWindow) : null,
        });
      }
      for (const { xWindow } of apart) composite?.UnredirectWindow(xWindow);
      return previews;
    },

    async windowInPicture(sourceId) {
      const on = await screen();
      const id = xWindowOf(sourceId);
      if (!on || !id) return null;
      const { size, content } = await readContent(on, id);
      if (content.width === size.width && content.height === size.height) return null;
      return {
        x: content.x / size.width,
        y: content.y / size.height,
        width: content.width / size.width,
        height: content.height / size.height,
      };
    },

    windowBounds(sourceId) {
      const id = xWindowOf(sourceId);
      if (!id) return null;
      const known = places.get(id);
      // Returns the last known bounds, because this can't wait for the X server, and reads them for the next call.
      if (!known || performance.now() - known.readAt >= BOUNDS_ARE_FRESH_MS) {
        places.set(id, { bounds: known?.bounds ?? null, readAt: performance.now() });
        void screen().then((on) => on && readBounds(on, id));
      }
      return known?.bounds ?? null;
    },
  };
}

/** Returns the square icons of a window. Each begins with its width and its height. */
function iconsIn(words: number[]): { size: number; pixels: number[] }[] {
  const icons: { size: number; pixels: number[] }[] = [];
  let at = 0;
  while (at + 2 < words.length) {
    const [size = 0, height = 0] = words.slice(at, at + 2);
    if (size === 0 || size !== height) break;
    const end = at + 2 + size * size;
    icons.push({ size, pixels: words.slice(at + 2, end) });
    at = end;
  }
  return icons;
}

async function rawPicture(pixels: Buffer, { width, height }: Size): Promise<Picture> {
  const { default: sharp } = await import('sharp');
  return pictureOf(sharp(pixels, { raw: { width, height, channels: 4 } }), { width, height });
}

/** Converts pixels of the X server, which are blue, green, red and an unused byte. The picture is never enlarged. */
async function pictureOfPixels(pixels: Buffer, from: Size, to: Size): Promise<Picture> {
  const { default: sharp } = await import('sharp');
  // Many programs leave that byte at zero. It would make the pixels transparent, and they would lose their colour.
  for (let at = 3; at < pixels.length; at += 4) pixels[at] = 255;
  const options = { raw: { ...from, channels: 4, premultiplied: true } } as const;
  const { data, info } = await sharp(pixels, options)
    .resize({ ...to, fit: 'inside', withoutEnlargement: true })
    .raw()
    .toBuffer({ resolveWithObject: true });
  for (let at = 0; at < data.length; at += 4) {
    const blue = data[at] ?? 0;
    data[at] = data[at + 2] ?? 0;
    data[at + 2] = blue;
  }
  return rawPicture(data, info);
}
