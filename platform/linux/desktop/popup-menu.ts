import { eventMask, type XClient, type XDisplay, type XEvent } from 'x11';
import type { MenuItem, Point, Size } from '../../index';
import { readScale } from '../x11/displays';
import { reply } from '../x11/x-link';

/** In points. */
const SIZES = {
  padding: 6,
  row: 28,
  separator: 9,
  textLeft: 32,
  textRight: 24,
  tickLeft: 12,
  chosenLeft: 4,
  lineLeft: 10,
};
const DOTS_PER_INCH = 96;

const BACKGROUND = 0xffffff;
const BORDER = 0xc9cede;
const CHOSEN = 0xe6ecff;
const TEXT = '#1b1d2a';
const TEXT_OFF = '#9a9eb0';

const DIRECT_COLOUR_DEPTH = 24;
const ESCAPE_KEY = 9;

type Label = { width: number; height: number; pixels: Buffer };
/** The same in pixels of the screen. */
type Sizes = typeof SIZES & { dots: number };
type Row = { item: MenuItem; top: number; height: number; label: Label | null; tick: Label | null };

/** Shows a menu at the pointer, for panels that can only hold an icon. Resolves when it has closed. */
export async function showPopupMenu(display: XDisplay, items: MenuItem[], at: Point): Promise<void> {
  const { client } = display;
  const screen = display.screen[0];
  if (!screen || screen.root_depth !== DIRECT_COLOUR_DEPTH || !items.length) return;

  const scale = await readScale(client, screen.root);
  const inPixels = Object.entries(SIZES).map(([name, points]) => [name, Math.round(points * scale)]);
  const sizes: Sizes = { ...(Object.fromEntries(inPixels) as typeof SIZES), dots: DOTS_PER_INCH * scale };
  const rows = await layOut(items, sizes);
  const last = rows.at(-1);
  const width = sizes.textLeft + sizes.textRight + Math.max(...rows.map(({ label }) => label?.width ?? 0));
  const height = (last ? last.top + last.height : 0) + sizes.padding;
  const beside = (from: number, length: number, end: number) =>
    from + length > end ? Math.max(0, from - length) : from;

  const window = client.AllocID();
  const context = client.AllocID();
  client.CreateWindow(
    window,
    screen.root,
    beside(at.x + 1, width, screen.pixel_width),
    beside(at.y + 1, height, screen.pixel_height),
    width,
    height,
    0,
    0,
    1,
    0,
    { overrideRedirect: true, backgroundPixel: BACKGROUND, eventMask: eventMask.KeyPress ?? 0 },
  );
  client.CreateGC(context, window, {});

  /** Draws the menu into the background of its window, which the X server repaints by itself. */
  const draw = (chosen: Row | undefined) => {
    const picture = client.AllocID();
    client.CreatePixmap(picture, window, DIRECT_COLOUR_DEPTH, width, height);
    const pixels = paint(rows, chosen, { width, height }, sizes);
    client.PutImage(2, picture, context, width, height, 0, 0, 0, DIRECT_COLOUR_DEPTH, pixels);
    client.ChangeWindowAttributes(window, { backgroundPixmap: picture });
    client.ClearArea(window, 0, 0, 0, 0, 0);
    client.FreePixmap(picture);
  };
  draw(undefined);
  client.MapWindow(window);
  client.RaiseWindow(window);

  const { ButtonPress = 0, ButtonRelease = 0, PointerMotion = 0 } = eventMask;
  const pointerEvents = ButtonPress | ButtonRelease | PointerMotion;
  const grabbed = await reply<number>((answered) =>
    client.GrabPointer(window, 0, pointerEvents, 1, 1, 0, 0, 0, answered),
  );
  client.GrabKeyboard(window, 0, 0, 1, 1, () => true);
  const choice = grabbed === 0 ? await untilChosen(client, window, { rows, width, draw }) : null;
  client.UngrabPointer(0);
  client.UngrabKeyboard(0);
  client.DestroyWindow(window);
  client.FreeGC(context);
  if (choice && choice.kind !== 'separator') choice.choose?.();
}

type Menu = { rows: Row[]; width: number; draw: (chosen: Row | undefined) => void };

/** Follows the pointer, which the menu has grabbed. Resolves to null if the menu is closed without a choice. */
function untilChosen(client: XClient, window: number, { rows, width, draw }: Menu): Promise<MenuItem | null> {
  return new Promise((resolve) => {
    let chosen: Row | undefined;
    function heard(event: XEvent) {
      if (event.wid !== window) return;
      const inside = event.x >= 0 && event.x < width;
      const row = rows.find(({ top, height }) => inside && event.y >= top && event.y < top + height);
      const under = row && row.item.kind !== 'separator' && row.item.enabled !== false ? row : undefined;
      if (event.name === 'MotionNotify' && under !== chosen) {
        chosen = under;
        draw(chosen);
      }
      // The button that opened the menu is released outside it, which must not close it again.
      if (event.name === 'ButtonPress' && !row) finish(null);
      if (event.name === 'ButtonRelease' && under) finish(under.item);
      if (event.name === 'KeyPress' && event.keycode === ESCAPE_KEY) finish(null);
    }
    function finish(item: MenuItem | null) {
      client.off('event', heard);
      resolve(item);
    }
    client.on('event', heard);
  });
}

async function layOut(items: MenuItem[], { padding, row: rowHeight, separator, dots }: Sizes): Promise<Row[]> {
  const labels = await Promise.all(
    items.map((item) => (item.kind === 'separator' ? null : write(item.label, dots, item.enabled !== false))),
  );
  const tick = items.some((item) => item.kind !== 'separator' && item.checked) ? await write('✓', dots) : null;
  let top = padding;
  return items.map((item, index) => {
    const height = item.kind === 'separator' ? separator : rowHeight;
    const checked = item.kind !== 'separator' && item.checked;
    const row = { item, top, height, label: labels[index] ?? null, tick: checked ? tick : null };
    top += height;
    return row;
  });
}

async function write(text: string, dots: number, enabled = true): Promise<Label> {
  const sharp = (await import('sharp')).default;
  const safe = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  const marked = `<span foreground="${enabled ? TEXT : TEXT_OFF}">${safe}</span>`;
  const { data, info } = await sharp({ text: { text: marked, font: 'sans 10', dpi: dots, rgba: true } })
    .raw()
    .toBuffer({ resolveWithObject: true });
  return { width: info.width, height: info.height, pixels: data };
}

function paint(rows: Row[], chosen: Row | undefined, { width, height }: Size, sizes: Sizes): Buffer {
  const pixels = Buffer.alloc(width * height * 4);
  const fill = (left: number, top: number, wide: number, high: number, colour: number) => {
    for (let y = top; y < top + high; y += 1) {
      for (let x = left; x < left + wide; x += 1) pixels.writeUInt32LE(colour, (y * width + x) * 4);
    }
  };
  const place = ({ width: wide, height: high, pixels: letters }: Label, left: number, row: Row) => {
    const top = row.top + Math.floor((row.height - high) / 2);
    for (let at = 0; at < wide * high; at += 1) {
      const to = ((top + Math.floor(at / wide)) * width + left + (at % wide)) * 4;
      const opacity = (letters[at * 4 + 3] ?? 0) / 255;
      // The X server expects blue first.
      for (const [from, channel] of [2, 1, 0].entries()) {
        const under = pixels[to + from] ?? 0;
        pixels[to + from] = Math.round(under + ((letters[at * 4 + channel] ?? 0) - under) * opacity);
      }
    }
  };

  fill(0, 0, width, height, BORDER);
  fill(1, 1, width - 2, height - 2, BACKGROUND);
  for (const row of rows) {
    const { chosenLeft, lineLeft, textLeft, tickLeft } = sizes;
    if (row === chosen) fill(chosenLeft, row.top, width - 2 * chosenLeft, row.height, CHOSEN);
    if (row.item.kind === 'separator') {
      fill(lineLeft, row.top + Math.floor(row.height / 2), width - 2 * lineLeft, 1, BORDER);
    }
    if (row.label) place(row.label, textLeft, row);
    if (row.tick) place(row.tick, tickLeft, row);
  }
  return pixels;
}
