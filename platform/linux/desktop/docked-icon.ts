import { eventMask, type XDisplay, type XEvent, type XShape } from 'x11';
import type { MenuItem } from '../../index';
import { readScale } from '../x11/displays';
import { atom, reply, type XLink } from '../x11/x-link';
import { readProperty, readUint32List, STRING, WM_NAME, WM_NORMAL_HINTS, WM_SIZE_HINTS } from '../x11/x-properties';
import { showPopupMenu } from './popup-menu';
import { rgba } from './status-notifier';

const REQUEST_DOCK = 0;
const SMALLEST = 16;
/** In points. */
const WANTED = 24;
/** A flag in the size hints of a window, which says that they contain a minimum size. */
const LEAST_SIZE = 16;
const LEFT_BUTTON = 1;
const MENU_BUTTON = 3;

type Atoms = Record<'selection' | 'opcode' | 'visual' | 'manager' | 'info', number>;

/**
 * The tray icon for panels that still embed small windows instead of reading icons from the bus. Such a panel owns an X
 * selection. If it starts later, it announces itself on the root window.
 */
export function createDockedIcon(
  x: XLink,
  {
    iconPath,
    tooltip,
    onClick,
    onShown,
  }: { iconPath: string; tooltip: string; onClick: () => void; onShown: (shown: boolean) => void },
) {
  let items: MenuItem[] = [];
  let wanted = false;
  let prepared: Promise<{ display: XDisplay; atoms: Atoms } | null> | null = null;
  let panel = 0;
  let window = 0;
  let menuOpen = false;
  let drawn = '';

  async function prepare() {
    const display = await x.open();
    const screen = display?.screen[0];
    if (!display || !screen) return null;
    const names = [
      '_NET_SYSTEM_TRAY_S0',
      '_NET_SYSTEM_TRAY_OPCODE',
      '_NET_SYSTEM_TRAY_VISUAL',
      'MANAGER',
      '_XEMBED_INFO',
    ];
    const [selection = 0, opcode = 0, visual = 0, manager = 0, info = 0] = await Promise.all(
      names.map((name) => atom(display.client, name)),
    );
    const atoms = { selection, opcode, visual, manager, info };
    display.client.on('event', (event) => heard(display, atoms, event));
    display.client.ChangeWindowAttributes(screen.root, { eventMask: eventMask.StructureNotify ?? 0 });
    return { display, atoms };
  }

  const dock = () => void askForPlace().catch((error) => console.warn('tavlo: tray icon', error));

  async function askForPlace() {
    prepared ??= prepare();
    const ready = await prepared;
    if (!ready) return;
    const { display, atoms } = ready;
    const { client } = display;
    const owner = await reply<number>((answered) => client.GetSelectionOwner(atoms.selection, answered));
    const screen = display.screen[0];
    if (!owner || !screen) return;
    const [visual = 0] = readUint32List(await readProperty(client, owner, atoms.visual));
    const transparent = Boolean(screen.depths[32]?.[visual]);
    const size = Math.round(WANTED * (await readScale(client, screen.root)));
    // This can run twice at the same time: when an icon is wanted, and when the panel announces itself.
    if (window || !wanted) return;
    panel = owner;
    client.ChangeWindowAttributes(panel, { eventMask: eventMask.StructureNotify ?? 0 });

    window = client.AllocID();
    const { ButtonPress = 0, Exposure = 0, StructureNotify = 0 } = eventMask;
    const look = { backgroundPixel: 0, borderPixel: 0, eventMask: ButtonPress | Exposure | StructureNotify };
    if (transparent) {
      const colormap = client.AllocID();
      client.CreateColormap(colormap, screen.root, visual, 0);
      client.CreateWindow(window, screen.root, 0, 0, size, size, 0, 32, 1, visual, { ...look, colormap });
    } else client.CreateWindow(window, screen.root, 0, 0, size, size, 0, 0, 1, 0, look);
    client.ChangeProperty(0, window, WM_NAME, STRING, 8, tooltip);
    // MATE's panel makes an icon as wide as its minimum size, or one pixel wide if it has none.
    const hints = [LEAST_SIZE, 0, 0, 0, 0, size, size, ...Array<number>(11).fill(0)];
    client.ChangeProperty(0, window, WM_NORMAL_HINTS, WM_SIZE_HINTS, 32, hints);
    client.ChangeProperty(0, window, atoms.info, atoms.info, 32, [0, 1]);
    client.SendClientMessage(panel, panel, atoms.opcode, 32, [0, REQUEST_DOCK, window, 0, 0], 0);
  }

  async function draw(display: XDisplay) {
    const { client } = display;
    const own = window;
    const { width, height, depth } = await reply<{ width: number; height: number; depth: number }>((answered) =>
      client.GetGeometry(own, answered),
    );
    const size = Math.max(SMALLEST, Math.min(width, height));
    const sharp = (await import('sharp')).default;
    const pixels = await rgba(sharp(iconPath), size);
    if (own !== window) return;
    const left = Math.floor((width - size) / 2);
    const top = Math.floor((height - size) / 2);
    const context = client.AllocID();
    client.CreateGC(context, own, {});
    client.PutImage(2, own, context, size, size, left, top, 0, depth, blueFirst(pixels, depth === 32));
    client.FreeGC(context);
    const look = `${own} ${width} ${height}`;
    if (depth === 32 || look === drawn) return;
    drawn = look;
    // Without transparency, the window itself gets the shape of the icon.
    const shape = await reply<XShape>((answered) => client.require('shape', answered)).catch(() => null);
    shape?.Rectangles(0, 0, own, left, top, opaqueRuns(pixels, size));
  }

  function heard(display: XDisplay, atoms: Atoms, event: XEvent) {
    const { name, wid } = event;
    if (name === 'ClientMessage' && event.message_type === atoms.manager && event.data[1] === atoms.selection) dock();
    if (!window) return;
    if (name === 'DestroyNotify' && (wid === panel || wid === window)) {
      if (wid === panel) display.client.DestroyWindow(window);
      window = 0;
      onShown(false);
      return;
    }
    if (wid !== window) return;
    if (name === 'MapNotify') onShown(true);
    if (name === 'Expose' && !event.count) void draw(display).catch(() => {});
    if (name === 'ButtonPress' && event.keycode === LEFT_BUTTON) onClick();
    if (name === 'ButtonPress' && event.keycode === MENU_BUTTON && !menuOpen) {
      menuOpen = true;
      void showPopupMenu(display, items, { x: event.rootx, y: event.rooty })
        .catch((error) => console.warn('tavlo: tray menu', error))
        .finally(() => {
          menuOpen = false;
        });
    }
  }

  function undock() {
    const own = window;
    window = 0;
    if (!own) return;
    onShown(false);
    void x.open().then((display) => display?.client.DestroyWindow(own));
  }

  return {
    /** Shows the icon in the panel, if there is one, or removes it. */
    want(on: boolean) {
      wanted = on;
      if (on) dock();
      else undock();
    },
    setMenu: (menu: MenuItem[]) => {
      items = menu;
    },
    remove() {
      wanted = false;
      undock();
    },
  };
}

function blueFirst(pixels: Buffer, transparent: boolean): Buffer {
  const turned = Buffer.alloc(pixels.length);
  for (let at = 0; at < pixels.length; at += 4) {
    const [red = 0, green = 0, blue = 0, opacity = 0] = pixels.subarray(at, at + 4);
    // Panels expect colours that are already multiplied by their opacity.
    const share = transparent ? opacity / 255 : 1;
    turned.set([blue * share, green * share, red * share, transparent ? opacity : 0], at);
  }
  return turned;
}

/** The visible parts of each line as rectangles. */
function opaqueRuns(pixels: Buffer, size: number): number[][] {
  const runs: number[][] = [];
  for (let y = 0; y < size; y += 1) {
    let start = -1;
    for (let x = 0; x <= size; x += 1) {
      const visible = x < size && (pixels[(y * size + x) * 4 + 3] ?? 0) >= 128;
      if (visible && start < 0) start = x;
      if (!visible && start >= 0) {
        runs.push([start, y, x - start, 1]);
        start = -1;
      }
    }
  }
  return runs;
}
