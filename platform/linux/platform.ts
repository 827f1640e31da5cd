/*
 * Joins the lock, the desktop services, the X11 windows and the browser engine into one platform
 * object. That object exists before there are any windows: `start` builds the parts that need a
 * display and keeps them in `running`, which most window, display and capture calls look up each
 * time. Settings and routes given earlier are stored and handed over during the start. `stop`
 * works once and may come while the start is still under way.
 */
import { networkInterfaces } from 'node:os';
import { userError } from '../../core/user-error';
import type { Capture, Displays, Origin, OriginAnswer, OriginRequest, Platform, StartOptions, Windows } from '../index';
import { createOriginServer, ORIGIN } from '../pages/origin';
import { findBrowser } from './browser/find-browser';
import { createWebWindow } from './browser/web-window';
import { createCaptureSources } from './capture/capture-sources';
import { createServices } from './desktop/services';
import { createInstanceLock } from './instance-lock';
import { createEngine, type Engine } from './windows/engine';
import { createFileDrag } from './windows/file-drag';
import { createHostWindows } from './windows/host-windows';
import { createDisplays, type DisplayWatch } from './x11/displays';
import { createXLink } from './x11/x-link';

const NO_XWAYLAND =
  'Tavlo needs XWayland for its windows, but your desktop runs without it. Install the package xwayland, then log in again.';

/**
 * Set as a whole once every part is ready, so code that finds `running` never meets a half-built
 * one.
 */
type Running = {
  engine: Engine;
  displays: DisplayWatch;
  capture: ReturnType<typeof createCaptureSources>;
  stop(): void;
};

/**
 * The platform for Linux: windows of our own with pages of a Chromium browser inside, and the services of the desktop.
 * All windows are X11 windows, also in Wayland sessions. What X11 can't see there comes from the desktop's portal.
 */
export function createLinuxPlatform(): Platform {
  const lock = createInstanceLock(process.env.DISPLAY);
  // These callbacks read variables declared further down, so they may only be called after this
  // function has got past those lines. Before the start they give null and false.
  const services = createServices({
    xWindowOf: (window) => running?.engine.xWindowOf(window) ?? null,
    inWayland: () => running?.displays.inWayland ?? false,
    openWebWindow: createWebWindow(() => userDataFolder),
  });
  let userDataFolder = '';
  // Made with the platform, not with the windows, because `dragFiles` needs it at once. So the
  // outer `stop` closes it, even if nothing was started.
  const dragLink = createXLink();
  const routes = new Map<string, (request: OriginRequest) => Promise<OriginAnswer>>();
  let running: Running | null = null;
  let stopped = false;
  // Already resolved, so `browserStarted` doesn't wait if the engine was never started.
  let browserStarting = Promise.resolve();

  function started(): Running {
    if (!running) throw userError('NOT_STARTED', 'Tavlo has not started its windows yet.');
    return running;
  }

  // The program may set these options before there are any windows. They are applied once there are.
  const toApply: ((windows: Windows) => void)[] = [];
  const applyToWindows = (apply: (windows: Windows) => void) => {
    // Kept in order, so of two themes set before the start, the later one is applied last. A call
    // during the start is either in the list when it is replayed or finds `running`.
    toApply.push(apply);
    if (running) apply(running.engine);
  };
  const windows: Windows = {
    open: (options) => started().engine.open(options),
    all: () => running?.engine.all() ?? [],
    setTheme: (theme) => applyToWindows((engine) => engine.setTheme(theme)),
    onOutsideAddress: (open) => applyToWindows((engine) => engine.onOutsideAddress(open)),
    onPermission: (decide) => applyToWindows((engine) => engine.onPermission(decide)),
    onPageError: (report) => applyToWindows((engine) => engine.onPageError(report)),
  };

  const origin: Origin = {
    address: ORIGIN,
    // Only stores the answer until `startWindows` replaces this method with the server's own. Call
    // it as `origin.serve(...)`: a reference taken before the start would go on filling the map,
    // which is read just once.
    serve(path, answer) {
      routes.set(path, answer);
    },
  };

  // Can be handed out early, but each call before the start throws `NOT_STARTED`. That includes
  // `onChange`, which isn't stored for later as the window settings are.
  const displays: Displays = {
    all: () => started().displays.all(),
    primary: () => started().displays.primary(),
    nearestTo: (point) => started().displays.nearestTo(point),
    pointer: () => started().displays.pointer(),
    hidesOtherPrograms: () => started().displays.hidesOtherPrograms(),
    pointerDown: () => started().displays.pointerDown(),
    onChange: (listener) => started().displays.onChange(listener),
  };

  /** On Wayland, the windows of X programs can't be recorded, but their titles are known. */
  async function sourcesInWayland(
    { sources }: Running['capture'],
    { kinds, unseen }: Parameters<Capture['sources']>[0],
  ) {
    // For both kinds, the result is the shared screen followed by the windows, marked `onlyTitle`.
    // If only windows are wanted, the portal's screen isn't asked for.
    const windows = kinds.includes('window') ? await sources({ kinds: ['window'], unseen }) : [];
    return [
      ...(kinds.includes('screen') ? [await services.sharedScreen()] : []),
      ...windows.map((window) => ({ ...window, onlyTitle: true })),
    ];
  }

  async function startWindows(options: StartOptions) {
    const desktopEnded = () => {
      console.error('tavlo: the connection to the display has ended');
      options.desktopEnded?.();
    };
    // Separate connections for the host windows, the displays and the capture. Only the first
    // reports its end, so a lost display is reported once and not three times.
    const links = [createXLink(undefined, desktopEnded), createXLink(), createXLink()] as const;
    const server = createOriginServer(options);
    for (const [path, answer] of routes) server.serve(path, answer);
    origin.serve = server.serve;
    // Neither needs the other, so they run together. The host windows have to wait, because they
    // need `inWayland` from the display watch.
    const [watch, port] = await Promise.all([createDisplays(links[1]), server.listen()]);
    const { inWayland } = watch;
    const { nameProcess } = services;
    const hosts = await createHostWindows(links[0], { noticeText: ORIGIN, inWayland });
    const engine = createEngine({ hosts, displays: watch, origin: server, port, nameProcess, options });
    for (const apply of toApply) apply(engine);
    running = {
      engine,
      displays: watch,
      capture: createCaptureSources(links[2], watch),
      // The connections close last, after the parts that were built on them.
      stop() {
        engine.stop();
        server.close();
        watch.close();
        hosts.close();
        for (const link of links) link.close();
      },
    };
    // `stop` found no `running` to end if it came during the waits above, so the new parts are
    // ended here and the browser isn't started.
    if (stopped) running.stop();
    else {
      browserStarting = engine.start();
      browserStarting.catch(() => {}); // `browserStarted` reports this
    }
  }

  return {
    ...services,
    name: 'linux',

    readiness() {
      const { DISPLAY, WAYLAND_DISPLAY } = process.env;
      // An empty variable counts as missing. With only `WAYLAND_DISPLAY` set there is a desktop
      // but no X server, which gets its own advice.
      if (!DISPLAY && WAYLAND_DISPLAY) return { ok: false, sentence: NO_XWAYLAND };
      if (!DISPLAY) return { ok: false, sentence: 'Tavlo needs a graphical desktop, and there is none here.' };
      if (!findBrowser()) {
        return { ok: false, sentence: 'Tavlo needs the Chromium browser, which is not installed.' };
      }
      return { ok: true };
    },

    takeInstanceLock: lock.take,
    releaseInstanceLock: lock.release,

    async start(options) {
      userDataFolder = options.userDataFolder;
      if (options.packaged && process.getuid?.() === 0) {
        console.warn('tavlo: run by root, the browser draws its pages without a sandbox');
      }
      await Promise.all([startWindows(options), services.start()]);
      // Waits for both the windows and the services, but not for the browser, which
      // `browserStarted` covers.
      services.tidyUp();
    },

    browserStarted: () => browserStarting,

    stop() {
      if (stopped) return;
      stopped = true;
      running?.stop();
      services.close();
      dragLink.close();
    },

    origin,
    windows,
    displays,
    capture: {
      ...services.capture,
      sources(options) {
        // Throws before the start, whereas the two lookups below give null then.
        const { displays, capture } = started();
        return displays.inWayland ? sourcesInWayland(capture, options) : capture.sources(options);
      },
      windowBounds: (sourceId) => running?.capture.windowBounds(sourceId) ?? null,
      windowInPicture: async (sourceId) => (await running?.capture.windowInPicture(sourceId)) ?? null,
    },

    dragFiles: createFileDrag(dragLink),

    // True if any network interface has an address beyond loopback. This doesn't show that the
    // internet can be reached.
    online: () => Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal)),
  };
}
