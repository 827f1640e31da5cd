import type { Sharp } from 'sharp';
import type { MenuItem, Unsubscribe } from '../../index';
import { BUS_DAEMON, type Bus } from './bus';
import { serveMenu } from './bus-menu';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM = 'org.kde.StatusNotifierItem';
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/StatusNotifierItem/Menu';

/** Panels pick the size that suits them. */
const ICON_SIZES = [24, 48];

type Pixmap = [width: number, height: number, pixels: Buffer];

/**
 * The tray icon for current desktops: an object on the bus that the panel reads and draws. It registers with every
 * panel, including one that starts later or restarts.
 */
export function createStatusNotifier(
  bus: Bus,
  {
    iconPath,
    tooltip,
    onClick,
    onShown,
  }: { iconPath: string; tooltip: string; onClick: () => void; onShown: (shown: boolean) => void },
) {
  const name = `${ITEM}-${process.pid}-1`;
  let title = tooltip;
  let icon: Pixmap[] = [];
  const click = { takes: 'ii', run: () => void onClick() };

  const item = bus.serve(ITEM_PATH, {
    [ITEM]: {
      properties: {
        Category: { type: 's', read: () => 'ApplicationStatus' },
        Id: { type: 's', read: () => 'tavlo' },
        Title: { type: 's', read: () => title },
        Status: { type: 's', read: () => 'Active' },
        WindowId: { type: 'i', read: () => 0 },
        IconName: { type: 's', read: () => '' },
        IconPixmap: { type: 'a(iiay)', read: () => icon },
        OverlayIconName: { type: 's', read: () => '' },
        OverlayIconPixmap: { type: 'a(iiay)', read: () => [] },
        AttentionIconName: { type: 's', read: () => '' },
        AttentionIconPixmap: { type: 'a(iiay)', read: () => [] },
        AttentionMovieName: { type: 's', read: () => '' },
        ToolTip: { type: '(sa(iiay)ss)', read: () => ['', [], title, ''] },
        ItemIsMenu: { type: 'b', read: () => false },
        Menu: { type: 'o', read: () => MENU_PATH },
      },
      methods: {
        Activate: click,
        SecondaryActivate: click,
        ContextMenu: { takes: 'ii', run: () => undefined },
        Scroll: { takes: 'is', run: () => undefined },
      },
      signals: { NewTitle: '', NewIcon: '', NewToolTip: '', NewStatus: 's' },
    },
  });
  const menu = serveMenu(bus, MENU_PATH);

  void readIcon(iconPath).then((pixmaps) => {
    icon = pixmaps;
    item.emit(ITEM, 'NewIcon');
  });

  const watcher = { to: WATCHER, path: '/StatusNotifierWatcher' };

  /** Reports whether a panel shows the icon. The watcher also accepts icons if no panel draws them. */
  async function tellShown() {
    const [host] = await bus
      .call({
        ...watcher,
        interface: 'org.freedesktop.DBus.Properties',
        member: 'Get',
        signature: 'ss',
        body: [WATCHER, 'IsStatusNotifierHostRegistered'],
      })
      .catch(() => [false]);
    onShown(host === true);
  }

  async function register() {
    await bus.call({
      ...BUS_DAEMON,
      member: 'RequestName',
      signature: 'su',
      body: [name, 0],
    });
    const body = [name];
    await bus.call({ ...watcher, interface: WATCHER, member: 'RegisterStatusNotifierItem', signature: 's', body });
    await tellShown();
  }

  const subscriptions: Unsubscribe[] = [
    bus.watchName(WATCHER, (owner) => {
      if (owner) register().catch((error: Error) => console.warn('tavlo: tray icon', error.message));
      else onShown(false);
    }),
    ...['StatusNotifierHostRegistered', 'StatusNotifierHostUnregistered'].map((member) =>
      bus.on({ from: WATCHER, interface: WATCHER, member }, () => void tellShown()),
    ),
  ];

  return {
    setMenu: (items: MenuItem[]) => menu.set(items),
    setTooltip(text: string) {
      title = text;
      item.emit(ITEM, 'NewTitle');
      item.emit(ITEM, 'NewToolTip');
    },
    remove() {
      for (const unsubscribe of subscriptions) unsubscribe();
      // Panels remove an icon when its bus name is released.
      bus
        .call({
          ...BUS_DAEMON,
          member: 'ReleaseName',
          signature: 's',
          body: [name],
        })
        .catch(() => {});
      item.remove();
      menu.remove();
    },
  };
}

async function readIcon(path: string): Promise<Pixmap[]> {
  const sharp = (await import('sharp')).default;
  const read = async (size: number): Promise<Pixmap> => [size, size, argb(await rgba(sharp(path), size))];
  return Promise.all(ICON_SIZES.map(read)).catch(() => []);
}

/** Returns the pixels of an icon in the middle of a transparent square. */
export function rgba(icon: Sharp, size: number): Promise<Buffer> {
  const background = { r: 0, g: 0, b: 0, alpha: 0 };
  return icon.resize(size, size, { fit: 'contain', background }).ensureAlpha().toColourspace('srgb').raw().toBuffer();
}

/** Panels expect the opacity first. */
function argb(pixels: Buffer): Buffer {
  const turned = Buffer.alloc(pixels.length);
  for (let at = 0; at < pixels.length; at += 4) {
    turned.writeUInt32BE(((pixels.readUInt32BE(at) >>> 8) | (pixels.readUInt8(at + 3) << 24)) >>> 0, at);
  }
  return turned;
}
