import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type {
  PagePermission,
  PlatformWindow,
  Point,
  Rectangle,
  StartOptions,
  WindowEvent,
  WindowOptions,
  Windows,
} from '../index';
import { ORIGIN, type OriginServer } from '../origin';
import { type MainFrame, PAGE_START, type PageFrame, type PageStart, type WindowWish } from '../page-frames';
import { createBrowserPages } from './browser-pages';
import { captureFlags, grantCapture } from './capture-grant';
import { type DisplayWatch, toPoints } from './displays';
import type { Host } from './host-window';
import type { HostWindows } from './host-windows';
import { createPagePointer } from './page-pointer';
import { loadWindowIcon } from './window-icon';
import { createWindowPage } from './window-page';

const FOLLOW_POINTER_MS = 33;

export type EngineParts = {
  hosts: HostWindows;
  displays: DisplayWatch;
  origin: OriginServer;
  /** Where the local origin listens. */
  port: number;
  options: StartOptions;
  locale?: string;
  log?: (text: string, error?: unknown) => void;
};

export type Engine = Windows & {
  start(): Promise<void>;
  stop(): void;
  /** For dialogs that stand over a window. */
  xWindowOf(window: PlatformWindow): number | null;
};

/** Tavlo's windows: pages in a browser, each inside an X window of our own. */
export function createEngine({
  hosts,
  displays,
  origin,
  port,
  options,
  locale = Intl.DateTimeFormat().resolvedOptions().locale,
  log = console.error,
}: EngineParts): Engine {
  const { userDataFolder, interfaceFolder, traffic, e2eRecording } = options;
  const { scale } = displays;
  const bridgeScript = readFileSync(join(interfaceFolder, 'bridge.js'), 'utf8');
  const windows = new Map<PlatformWindow, Host>();
  /** Those whose pages share one storage; a browser of its own has its own. */
  const sharing = new Set<PlatformWindow>();
  const themed = new Set<() => void>();

  let lastId = 0;
  let theme: 'light' | 'dark' | 'system' = 'system';
  let openAddress: (address: string) => void = () => {};
  let mayUse: (window: PlatformWindow, permission: PagePermission) => Promise<boolean> = async () => false;
  let reportError: (window: PlatformWindow, error: Error) => void = () => {};

  /** Whatever window bears this name is captured; nobody else must be able to guess it. */
  const captureName = `tavlo-${randomBytes(8).toString('hex')}`;
  const pages = createBrowserPages({
    hosts,
    origin,
    userDataFolder,
    setup: { port, scale, languages: languageList(locale), softwareDrawing: options.softwareDrawing },
    flags: captureFlags(captureName),
    onStray: (address) => openAddress(address),
    log,
  });

  const toPixels = ({ x, y, width, height }: Rectangle): Rectangle => ({
    x: Math.round(x * scale),
    y: Math.round(y * scale),
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
  });

  function open(wanted: WindowOptions): PlatformWindow {
    const { frameless = false, transparent = false, floating = 'none', bridge = 'none', focusable = true } = wanted;
    lastId += 1;
    const id = lastId;
    const token = randomBytes(24).toString('base64url');
    const listeners = new Set<{ event: WindowEvent; listener: () => void }>();
    let decideClose = () => true;
    let visible = false;
    let destroyed = false;
    let clickThrough = false;
    let shapeIsGiven = false;
    let background = colourOf(wanted.background) ?? (theme === 'dark' ? 0x141625 : 0xffffff);

    function tell(event: WindowEvent) {
      for (const one of [...listeners]) {
        if (one.event !== event) continue;
        try {
          one.listener();
        } catch (error) {
          log(`tavlo: window ${event}`, error);
        }
      }
    }

    // --- The window on the screen ---

    const host = hosts.create(
      {
        bounds: toPixels({ ...(wanted.position ?? centre(displays.primary().workArea, wanted.size)), ...wanted.size }),
        placed: wanted.position !== undefined,
        title: wanted.title,
        background,
        // Window managers move, cover and number what they manage; these windows have their exact place above all.
        free: frameless && (floating !== 'none' || transparent || wanted.listed === false),
        undecorated: frameless,
        above: floating !== 'none',
        listed: wanted.listed ?? true,
        minimum: wanted.minimumSize ? toPixels({ x: 0, y: 0, ...wanted.minimumSize }) : null,
        resizable: wanted.resizable ?? true,
        transparent,
      },
      {
        move: () => tell('move'),
        resize: () => tell('resize'),
        focus: (on) => tell(on ? 'focus' : 'blur'),
        minimize: (on) => tell(on ? 'minimize' : 'restore'),
        closeAsked: () => window.close(),
        pointer: (input) => void givePointer(input),
      },
    );
    if (wanted.opacity !== undefined) host.setOpacity(wanted.opacity);
    if (wanted.iconPath) {
      void loadWindowIcon(wanted.iconPath).then((icon) => {
        if (icon && !destroyed) host.setIcon(icon);
      });
    }

    // --- The page in it ---

    const line = origin.addPage({ token, window: () => window, received, connected: () => page.socketOpened() });
    const capture =
      wanted.captureSource &&
      grantCapture(wanted.captureSource, { windowName: captureName, monitors: displays.monitors(), hosts });
    const alone = capture?.ownBrowser;
    const page = createWindowPage({
      path: wanted.page,
      comesBack: !capture,
      take: () => (alone ? pages.takeAlone(alone) : pages.take()),
      script: pageScript,
      onTaken: ({ xWindow }) => {
        host.hold(xWindow);
        paintPage();
      },
      onDrawn: () => tell('ready-to-show'),
      onCrash: () => {
        host.release();
        tell('page-crashed');
      },
      onEnd: () => window.destroy(),
      onOutsideAddress: (address) => openAddress(address),
      onEvent: ({ method, params }) => {
        if (method.startsWith('DOMStorage.')) shareStorage(method, params);
      },
      log,
    });
    const givePointer = createPagePointer(page.current, scale);

    /** Light or dark, and what is seen behind the page's own colours. */
    function paintPage() {
      page.quietly('Emulation.setEmulatedMedia', {
        features: [{ name: 'prefers-color-scheme', value: theme === 'system' ? '' : theme }],
      });
      const colour = { r: background >> 16, g: (background >> 8) & 0xff, b: background & 0xff, a: 1 };
      page.quietly('Emulation.setDefaultBackgroundColorOverride', { color: colour });
    }
    themed.add(paintPage);

    async function pageScript(): Promise<string> {
      const start: PageStart = { token, bridge, platform: 'linux', e2eRecording, transparent, frameless };
      const stored = alone ? await storedByOthers() : [];
      if (alone) page.quietly('DOMStorage.enable');
      return `if (top === self && location.origin === ${JSON.stringify(ORIGIN)}) {
        for (const [key, value] of ${JSON.stringify(stored)}) localStorage.setItem(key, value);
        self.${PAGE_START} = ${JSON.stringify(start)};
        ${bridgeScript}
      }`;
    }

    /** What pages keep in their storage belongs to all windows, in whichever browser they are. */
    async function storedByOthers(): Promise<[string, string][]> {
      const [other] = sharing;
      return (await other?.evaluate<[string, string][]>('Object.entries(localStorage)').catch(() => [])) ?? [];
    }
    function shareStorage(method: string, params: unknown) {
      const { key, newValue } = params as { key?: string; newValue?: string };
      const [other] = sharing;
      if (!other || key === undefined) return;
      const change =
        newValue === undefined ? `removeItem(${JSON.stringify(key)})` : `setItem(${quoted(key, newValue)})`;
      if (method !== 'DOMStorage.domStorageItemsCleared') void other.evaluate(`localStorage.${change}`).catch(() => {});
    }

    // --- What the page says ---

    function received(frame: PageFrame, answer: (frame: MainFrame) => void) {
      if (frame.kind === 'wish') {
        const { id: asked, wish } = frame;
        grant(wish).then(
          (value) => answer({ kind: 'reply', id: asked, value }),
          (error) => {
            log(`tavlo: window ${wish.name}`, error);
            answer({ kind: 'reply', id: asked, value: null });
          },
        );
      } else if (frame.kind === 'message') {
        if (bridge !== 'none') traffic.message(window, frame.channel, frame.values);
      } else if (bridge === 'murri') {
        // Called at once, so that requests start in the order in which the page made them.
        new Promise((resolve) => resolve(traffic.request(window, frame.channel, frame.values)))
          .then((value) => answer({ kind: 'reply', id: frame.id, value }))
          .catch((error) => answer({ kind: 'failure', id: frame.id, message: messageOf(error) }));
      }
    }

    async function grant(wish: WindowWish): Promise<unknown> {
      switch (wish.name) {
        case 'open':
          return openAddress(wish.address);
        case 'shape':
          return shapeIsGiven ? null : host.setBoxes(wish.boxes);
        case 'cursor':
          return host.setCursor(wish.cursor);
        case 'drag':
          return host.drag();
        case 'focus':
          return window.focus();
        case 'close':
          return window.close();
        case 'error':
          return reportError(window, Object.assign(new Error(wish.message), { stack: wish.stack }));
        case 'permission':
          return mayUse(window, wish.permission);
        case 'capture':
          return capture?.begin() ?? null;
        case 'captured':
          return capture?.end();
      }
    }

    /** A window that lets clicks through hears nothing of the pointer by itself. */
    let lastTold = '';
    function followPointer() {
      if (!visible || !clickThrough) return;
      const pointer = displays.pointer();
      const { x, y, width, height } = window.bounds();
      const at = { x: pointer.x - x, y: pointer.y - y };
      const place = `${at.x} ${at.y}`;
      if (place === lastTold || at.x < 0 || at.y < 0 || at.x >= width || at.y >= height) return;
      lastTold = place;
      void givePointer({ kind: 'move', x: at.x * scale, y: at.y * scale, button: 0, state: 0 });
    }
    const following = transparent ? setInterval(followPointer, FOLLOW_POINTER_MS) : undefined;

    const window: PlatformWindow = {
      id,
      isDestroyed: () => destroyed,
      isVisible: () => visible,
      isMinimized: () => host.isMinimized(),
      isFocused: () => host.isFocused(),
      show({ focus = true } = {}) {
        if (destroyed) return;
        const wasVisible = visible;
        visible = true;
        host.show({ focus: focus && focusable });
        if (!wasVisible) tell('show');
      },
      hide() {
        if (destroyed || !visible) return;
        visible = false;
        host.hide();
        tell('hide');
      },
      focus() {
        if (!destroyed && visible && focusable) host.focus();
      },
      minimize() {
        if (!destroyed && visible) host.minimize();
      },
      restore() {
        if (!destroyed && visible) host.focus();
      },
      close() {
        if (!destroyed && decideClose()) window.destroy();
      },
      destroy() {
        if (destroyed) return;
        destroyed = true;
        visible = false;
        clearInterval(following);
        themed.delete(paintPage);
        windows.delete(window);
        sharing.delete(window);
        capture?.end();
        page.close();
        line.remove();
        hosts.destroy(host);
        tell('closed');
        listeners.clear();
      },
      mayClose(decide) {
        decideClose = decide;
      },
      bounds: () => toPoints(host.bounds(), scale),
      setBounds(bounds) {
        if (!destroyed) host.place(toPixels({ ...window.bounds(), ...bounds }));
      },
      setTitle(title) {
        if (!destroyed) host.setTitle(title);
      },
      setBackground(colour) {
        background = colourOf(colour) ?? background;
        if (destroyed) return;
        host.setBackground(background);
        paintPage();
      },
      setOpacity(opacity) {
        if (!destroyed) host.setOpacity(Math.min(1, Math.max(0, opacity)));
      },
      setFloating(level) {
        if (!destroyed) host.setAbove(level !== 'none');
      },
      raise() {
        if (!destroyed && visible) hosts.raise(host);
      },
      setClickThrough(on) {
        // Pages say it again at every move of the pointer.
        if (on === clickThrough) return;
        clickThrough = on;
        lastTold = '';
        if (!destroyed) host.setClickThrough(on);
      },
      setShape(boxes) {
        shapeIsGiven = boxes !== null;
        if (destroyed || !boxes) return;
        host.setBoxes(boxes.map(toPixels).flatMap(({ x, y, width, height }) => [x, y, width, height]));
      },
      // X11 cannot leave a window out of a picture of the screen.
      setHiddenFromCapture: () => {},
      on(event, listener) {
        const one = { event, listener };
        listeners.add(one);
        return () => {
          listeners.delete(one);
        };
      },
      loaded: page.loaded,
      send(channel, values) {
        if (!destroyed) line.send({ kind: 'event', channel, values });
      },
      async capturePage() {
        const { data } = await page.send<{ data: string }>('Page.captureScreenshot', { format: 'png' });
        return Buffer.from(data, 'base64');
      },
      async evaluate(expression) {
        // Before that there is only an empty document.
        await page.loaded();
        const { result, exceptionDetails } = await page.send<{
          result: { value: never };
          exceptionDetails?: { text: string; exception?: { description?: string } };
        }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true });
        if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
        return result.value;
      },
    };
    windows.set(window, host);
    if (!alone) sharing.add(window);
    if (wanted.visible) window.show();
    return window;
  }

  return {
    start: pages.start,
    stop() {
      // The user sees the end at once; the browser takes a moment for it.
      for (const host of windows.values()) host.hide();
      pages.stop();
    },
    open,
    all: () => [...windows.keys()],
    xWindowOf: (window) => windows.get(window)?.id ?? null,
    setTheme(wanted) {
      theme = wanted;
      for (const paint of themed) paint();
    },
    onOutsideAddress(given) {
      openAddress = given;
    },
    onPermission(decide) {
      mayUse = decide;
    },
    onPageError(report) {
      reportError = report;
    },
  };
}

const messageOf = (error: unknown) => (error instanceof Error ? `Error: ${error.message}` : String(error));
const quoted = (...values: string[]) => values.map((value) => JSON.stringify(value)).join();

/** `#RRGGBB`. A see-through colour is none: the page lies on the usual one. */
function colourOf(text: string | undefined): number | null {
  const digits = /^#([0-9a-f]{6})$/i.exec(text ?? '')?.[1];
  return digits ? Number.parseInt(digits, 16) : null;
}

function centre(area: Rectangle, { width, height }: { width: number; height: number }): Point {
  return {
    x: Math.round(area.x + Math.max(0, area.width - width) / 2),
    y: Math.round(area.y + Math.max(0, area.height - height) / 2),
  };
}

/** The browser itself may know no language but English; pages go by this list. */
export function languageList(locale: string): string {
  const language = locale.split('-')[0] ?? 'en';
  return [...new Set([locale, language, 'en-US', 'en'])].join();
}
