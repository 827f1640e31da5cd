import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { ENTRY_PATH, ORIGIN, ORIGIN_HOST, type OriginServer, SECRET_COOKIE } from '../origin';
import { type Browser, type BrowserOptions, type DevToolsEvent, startBrowser } from './browser';
import type { HostWindows } from './host-windows';

export const SHARED_PROFILE = 'browser';
export const LONE_PROFILE = 'capture-browser';

const PERMISSIONS = ['audioCapture', 'videoCapture', 'displayCapture', 'clipboardReadWrite', 'clipboardSanitizedWrite'];
const OPENS_WITHIN_MS = 20_000;
const NEXT_SPARE_AFTER_MS = 1_500;

/** An empty browser window, ready to be shown in a window of ours. */
export type BrowserPage = {
  readonly xWindow: number;
  /** A DevTools command for this page. */
  send<Reply = unknown>(method: string, values?: object): Promise<Reply>;
  /** Where the page goes. Until then it waits, and can be told what it needs. */
  go(path: string): void;
  /** The page has crashed, or its whole browser. */
  isLost(): boolean;
  /** `lost` is called when the page or its whole browser ends by itself. */
  listen(heard: (event: DevToolsEvent) => void, lost: () => void): void;
  close(): void;
};

type Target = { attached(session: string): void; heard(event: DevToolsEvent): void; lost(): void };

/** A browser process with its pages: by the address they start on until they appear, then by their session. */
type Process = { browser: Browser; targets: Map<string, Target> };

export type BrowserPages = {
  /** Brings the browser up ahead of the first window. */
  start(): Promise<void>;
  take(): Promise<BrowserPage>;
  /** A page in a browser process of its own, which ends with the page. */
  takeAlone(flags: string[]): Promise<BrowserPage>;
  stop(): void;
};

/**
 * The browser's windows. One process draws them all, save for a recorder that needs a browser with flags of its own. An
 * empty window is always kept ready, because a new one takes the browser a third of a second.
 */
export function createBrowserPages({
  hosts,
  origin,
  userDataFolder,
  flags: sharedFlags,
  onStray,
  log = console.error,
  ...settings
}: {
  hosts: HostWindows;
  origin: OriginServer;
  userDataFolder: string;
  flags: string[];
  /** A page tried to open another one on this address, which never got to run. */
  onStray(address: string): void;
  log?: (text: string, error?: unknown) => void;
} & Pick<BrowserOptions, 'port' | 'scale' | 'languages' | 'softwareDrawing'>): BrowserPages {
  const processes = new Set<Process>();
  let shared: Promise<Process> | null = null;
  let spare: Promise<BrowserPage> | null = null;
  let preparing: NodeJS.Timeout | undefined;
  let lastAloneEnded: Promise<void> = Promise.resolve();
  let stopped = false;

  async function launch(profile: string, flags: string[], onCrash: () => void) {
    if (stopped) throw new Error('The program is ending.');
    const targets = new Map<string, Target>();
    const first = expectPage(targets);
    const browser = startBrowser({
      ...settings,
      profileFolder: join(userDataFolder, profile),
      firstAddress: first.address,
      flags,
      onEvent: (event) => heard(running, event),
      onCrash() {
        processes.delete(running);
        if (stopped) return;
        log('tavlo: the browser ended unexpectedly');
        onCrash();
        for (const target of [...targets.values()]) target.lost();
      },
      log,
    });
    const running: Process = { browser, targets };
    processes.add(running);
    const secret = {
      name: SECRET_COOKIE,
      value: origin.secret,
      url: `${ORIGIN}/`,
      httpOnly: true,
      sameSite: 'Strict',
      // Without an end of its own it would go with the last window. The next run has another one.
      expires: Date.now() / 1000 + 365 * 24 * 3600,
    };
    const prepared = Promise.all([
      browser.send('Storage.setCookies', { cookies: [secret] }),
      browser.send('Browser.grantPermissions', { origin: ORIGIN, permissions: PERMISSIONS }),
      browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      browser.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }, { exclude: true }],
      }),
    ]);
    prepared.catch(() => {}); // a browser that does not start says more
    try {
      await browser.started;
      await prepared;
    } catch (error) {
      processes.delete(running);
      first.forget();
      throw error;
    }
    return { running, first };
  }

  function heard({ browser, targets }: Process, event: DevToolsEvent) {
    if (event.method === 'Target.detachedFromTarget') {
      // Pages that were closed by us are no longer known, and at the end nobody wants another one.
      if (!stopped) targets.get((event.params as { sessionId: string }).sessionId)?.lost();
      return;
    }
    if (event.method !== 'Target.attachedToTarget') {
      targets.get(event.session ?? '')?.heard(event);
      return;
    }
    const { sessionId, targetInfo } = event.params as {
      sessionId: string;
      targetInfo: { targetId: string; url: string };
    };
    const { url, targetId } = targetInfo;
    const target = targets.get(url);
    if (target) {
      targets.delete(url);
      targets.set(sessionId, target);
      target.attached(sessionId);
      return;
    }
    void browser.send('Target.closeTarget', { targetId }).catch(() => {});
    if (/^https?:/.test(url)) onStray(url);
  }

  /** A window that will open on `address`. */
  function expectPage(targets: Process['targets']) {
    const name = randomBytes(12).toString('hex');
    const address = `${ORIGIN}${ENTRY_PATH}${name}`;
    const entry = origin.addEntry(name);
    // The browser names its windows after their address.
    const caught = hosts.catchBrowserWindow(`${ORIGIN_HOST}_${ENTRY_PATH.replaceAll('/', '_')}${name}`);
    let session = '';
    let isLost = false;
    let hear = (_event: DevToolsEvent) => {};
    let lose = () => {};
    let attach = () => {};
    const attached = new Promise<void>((resolve) => {
      attach = resolve;
    });
    // The browser answers nothing more about a page that is gone.
    let giveUp = (_reason: string) => {};
    const failure = new Promise<never>((_resolve, reject) => {
      giveUp = (reason) => reject(new Error(reason));
    });
    failure.catch(() => {}); // for whoever asks for the page
    const forget = () => {
      entry.remove();
      caught.forget();
      targets.delete(address);
      targets.delete(session);
    };
    const end = () => {
      isLost = true;
      giveUp('The page ended before its window opened.');
    };
    targets.set(address, {
      attached(to) {
        session = to;
        attach();
      },
      heard(event) {
        if (event.method === 'Inspector.targetCrashed') end();
        hear(event);
      },
      lost() {
        end();
        lose();
      },
    });

    async function windowOf(browser: Browser): Promise<number> {
      await attached;
      await browser.send('Runtime.runIfWaitingForDebugger', {}, session);
      return caught.window;
    }

    async function page({ browser }: Process, close: (session: string) => void): Promise<BrowserPage> {
      const late = setTimeout(() => giveUp('The browser opened no window.'), OPENS_WITHIN_MS);
      try {
        const xWindow = await Promise.race([windowOf(browser), failure]);
        return {
          xWindow,
          send: (method, values) => browser.send(method, values, session),
          go: entry.go,
          isLost: () => isLost,
          listen(heardNow, lostNow) {
            hear = heardNow;
            lose = lostNow;
            if (isLost) lostNow();
          },
          close() {
            forget();
            close(session);
          },
        };
      } catch (error) {
        forget();
        throw error;
      } finally {
        clearTimeout(late);
      }
    }
    return { address, page, forget };
  }

  /** The window that the browser opens as it starts, later one more. */
  async function openShared(): Promise<BrowserPage> {
    if (stopped) throw new Error('The program is ending.');
    if (shared) {
      const running = await shared;
      const next = expectPage(running.targets);
      running.browser.open(next.address);
      return next.page(running, (session) => void closeShared(running, session));
    }
    const launched = launch(SHARED_PROFILE, sharedFlags, () => {
      shared = null;
      spare = null;
    });
    const starting = launched.then(({ running }) => running);
    shared = starting;
    starting.catch(() => {
      if (shared === starting) shared = null;
    });
    const { running, first } = await launched;
    return first.page(running, (session) => void closeShared(running, session));
  }

  /** The browser ends with its last window. So that one goes out of use at once, and away when there is another. */
  async function closeShared({ browser, targets }: Process, session: string) {
    const isLast = [...targets.keys()].every((key) => key.startsWith(ORIGIN));
    if (isLast && !stopped) {
      browser.send('Page.navigate', { url: 'about:blank' }, session).catch(() => {});
      keepSpare();
      await spare?.catch(() => {});
    }
    browser.send('Page.close', {}, session).catch(() => {});
  }

  function keepSpare() {
    if (stopped || spare) return;
    const opening = openShared();
    spare = opening;
    opening.catch(() => {
      if (spare === opening) spare = null;
    });
  }

  return {
    async start() {
      keepSpare();
      await shared;
    },

    async take() {
      const ready = spare;
      spare = null;
      try {
        // A spare window that failed or crashed says nothing about the next one.
        const page = await ready?.catch(() => null);
        if (page && !page.isLost()) return page;
        page?.close();
        // The browser can end while it opens one, and is there again for the next.
        return await openShared().catch(openShared);
      } finally {
        // Not before: the next one would take its time from the page that somebody waits for.
        clearTimeout(preparing);
        if (!stopped) preparing = setTimeout(keepSpare, NEXT_SPARE_AFTER_MS);
      }
    },

    async takeAlone(flags) {
      // Two browsers cannot use one profile, and the last one may still be writing.
      await lastAloneEnded;
      const { running, first } = await launch(LONE_PROFILE, flags, () => {});
      const end = () => {
        processes.delete(running);
        lastAloneEnded = running.browser.end();
      };
      try {
        return await first.page(running, end);
      } catch (error) {
        end();
        throw error;
      }
    },

    stop() {
      stopped = true;
      clearTimeout(preparing);
      for (const { browser } of processes) browser.stop();
    },
  };
}
