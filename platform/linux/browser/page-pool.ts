import { copyFileSync, mkdirSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { userError } from '../../../core/user-error';
import { findBrowsers, type InstalledBrowser } from './find-browser';
import { type BrowserPage, type PageBrowser, type PageBrowserOptions, startPageBrowser } from './page-browser';
import { openZoomSetting } from './page-zoom';

const SHARED_PROFILE = 'browser';
const LONE_PROFILE = 'capture-browser';
const NEXT_SPARES_AFTER_MS = 1_000;
/** The limit for a page that never draws. */
const NEXT_SPARES_AT_LATEST_MS = 15_000;
/** How many empty windows are kept ready. A capture opens two at once. */
const SPARES = 2;

export type PagePool = {
  /** Starts the browser before the first window needs it. */
  start(): Promise<void>;
  take(): Promise<BrowserPage>;
  /** Called when the last page that was taken has been drawn, and nobody is waiting for the browser any more. */
  haveDrawn(): void;
  /** A page in a browser process of its own, which ends with the page. */
  takeAlone(flags: string[]): Promise<BrowserPage>;
  /**
   * Draws the pages of the shared browser for another scale than it was started with, without reloading them.
   * `chooseScale` is called once that is possible. It gets the scale that pages have now, and can return null to keep
   * that.
   */
  zoom(chooseScale: (drawnFor: number) => number | null): Promise<void>;
  stop(): void;
};

type Launch = Pick<PageBrowserOptions, 'flags' | 'onCrash' | 'beforeLastCloses'> & { profile: string };

/**
 * Manages the windows of the browser. One process draws all of them, except for a recorder that needs a browser with
 * other flags. Some empty windows are always kept ready, because the browser takes a third of a second to open one.
 */
export function createPagePool({
  userDataFolder,
  flags: sharedFlags,
  ...parts
}: Pick<PageBrowserOptions, 'hosts' | 'origin' | 'setup' | 'flags' | 'onStray' | 'log'> & {
  userDataFolder: string;
}): PagePool {
  const { log } = parts;
  const installed = findBrowsers();
  const running = new Set<PageBrowser>();
  let shared: Promise<PageBrowser> | null = null;
  const spares: Promise<BrowserPage>[] = [];
  let preparing: NodeJS.Timeout | undefined;
  let lastAloneEnded: Promise<void> = Promise.resolve();
  let stopped = false;

  /** Starts the first of the installed browsers that works. */
  async function launch({ profile, onCrash, ...options }: Launch): Promise<PageBrowser> {
    if (stopped) throw new Error('The program is ending.');
    const [program] = installed;
    if (!program) throw userError('NO_BROWSER', 'Tavlo needs the Chromium browser, which is not installed.');
    const browser = startPageBrowser({
      ...parts,
      ...options,
      installed: program,
      profileFolder: join(profilesFolder(program, userDataFolder), profile),
      onCrash() {
        running.delete(browser);
        log('tavlo: the browser ended unexpectedly');
        onCrash();
      },
    });
    running.add(browser);
    try {
      await browser.started;
      return browser;
    } catch (error) {
      running.delete(browser);
      if (stopped || installed.length === 1) throw error;
      log(`tavlo: ${program.program} does not start, so the next browser is tried`, error);
      if (installed[0] === program) installed.shift();
      return launch({ profile, onCrash, ...options });
    }
  }

  function launchShared(): Promise<PageBrowser> {
    const launched = launch({
      profile: SHARED_PROFILE,
      flags: sharedFlags,
      onCrash() {
        shared = null;
        spares.length = 0;
      },
      async beforeLastCloses() {
        keepSpares();
        await spares[0]?.catch(() => {});
      },
    });
    launched.catch(() => {
      if (shared === launched) shared = null;
    });
    return launched;
  }

  async function openShared(): Promise<BrowserPage> {
    shared ??= launchShared();
    return (await shared).openPage();
  }

  function openSpare() {
    const opening = openShared();
    spares.push(opening);
    opening.catch((error) => {
      const at = spares.indexOf(opening);
      if (at < 0) return;
      void spares.splice(at, 1);
      if (!stopped) log('tavlo: spare window', error);
    });
    return opening;
  }

  /** Opens the spare windows one after another, because nobody is waiting for them. */
  function keepSpares() {
    if (!stopped && spares.length < SPARES) openSpare().then(keepSpares, () => {});
  }

  /** Delays the next spare windows, because they would slow down the page that the user is waiting for. */
  function keepSparesIn(ms: number) {
    clearTimeout(preparing);
    if (!stopped) preparing = setTimeout(keepSpares, ms);
  }

  return {
    async start() {
      void openSpare();
      await shared;
    },

    async take() {
      const ready = spares.shift();
      try {
        // Even if a spare window has failed or crashed, the next one may work.
        const page = await ready?.catch(() => null);
        if (page && !page.isLost()) return page;
        page?.close();
        // The browser can crash while it opens a window. The second attempt starts it again.
        return await openShared().catch(openShared);
      } finally {
        keepSparesIn(NEXT_SPARES_AT_LATEST_MS);
      }
    },
    haveDrawn: () => keepSparesIn(NEXT_SPARES_AFTER_MS),

    async takeAlone(flags) {
      // Two browsers cannot use one profile, and the last one may still be writing.
      await lastAloneEnded;
      if (installed[0]) shareDeviceIds(profilesFolder(installed[0], userDataFolder));
      const end = async () => {
        running.delete(browser);
        lastAloneEnded = browser.end();
      };
      const browser = await launch({ profile: LONE_PROFILE, flags, onCrash() {}, beforeLastCloses: end });
      return browser.openPage().catch((error) => {
        void end();
        throw error;
      });
    },

    async zoom(chooseScale) {
      const page = await openShared();
      try {
        const { drawnFor, setZoom } = await openZoomSetting(page);
        const scale = chooseScale(drawnFor);
        if (scale) await setZoom(scale / page.browserScale);
      } finally {
        page.close();
      }
    },

    stop() {
      stopped = true;
      clearTimeout(preparing);
      for (const browser of running) browser.stop();
    },
  };
}

/**
 * Returns the folder for the browser's profiles. A snap can't write to hidden folders in the user's home, but it has a
 * folder of its own there.
 */
export function profilesFolder({ isSnap }: InstalledBrowser, userDataFolder: string): string {
  return isSnap ? join(homedir(), 'snap', 'chromium', 'common', 'tavlo', basename(userDataFolder)) : userDataFolder;
}

/**
 * Each browser profile has its own IDs for microphones and cameras. The user chooses a device in a window with another
 * profile than the recorder's, so both must have the same IDs.
 */
function shareDeviceIds(profiles: string) {
  const [from, to] = [SHARED_PROFILE, LONE_PROFILE].map((profile) => join(profiles, profile, 'Default')) as [
    string,
    string,
  ];
  mkdirSync(to, { recursive: true, mode: 0o700 });
  try {
    const files = readdirSync(from).filter((file) => file.startsWith('MediaDeviceSalts'));
    for (const file of files) copyFileSync(join(from, file), join(to, file));
  } catch {
    // Without them the recorder opens the default devices.
  }
}
