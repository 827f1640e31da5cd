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
/** For a page that never draws. */
const NEXT_SPARES_AT_LATEST_MS = 15_000;
/** A capture opens two windows at once. */
const SPARES = 2;

export type BrowserPages = {
  /** Brings the browser up ahead of the first window. */
  start(): Promise<void>;
  take(): Promise<BrowserPage>;
  /** What was taken last has drawn, and nobody waits for the browser any more. */
  haveDrawn(): void;
  /** A page in a browser process of its own, which ends with the page. */
  takeAlone(flags: string[]): Promise<BrowserPage>;
  /**
   * Has the shared browser's pages drawn for another scale than it was started with, as they are. `chooseScale` is asked
   * once that can be done, is told which one they have, and may answer null.
   */
  zoom(chooseScale: (drawnFor: number) => number | null): Promise<void>;
  stop(): void;
};

type Launch = Pick<PageBrowserOptions, 'flags' | 'onCrash' | 'beforeLastCloses'> & { profile: string };

/**
 * The browser's windows. One process draws them all, save for a recorder that needs a browser with flags of its own.
 * Empty windows are always kept ready, because a new one takes the browser a third of a second.
 */
export function createBrowserPages({
  userDataFolder,
  flags: sharedFlags,
  ...parts
}: Pick<PageBrowserOptions, 'hosts' | 'origin' | 'setup' | 'flags' | 'onStray' | 'log'> & {
  userDataFolder: string;
}): BrowserPages {
  const { log } = parts;
  const installed = findBrowsers();
  const running = new Set<PageBrowser>();
  let shared: Promise<PageBrowser> | null = null;
  const spares: Promise<BrowserPage>[] = [];
  let preparing: NodeJS.Timeout | undefined;
  let lastAloneEnded: Promise<void> = Promise.resolve();
  let stopped = false;

  /** The first of the installed browsers that does start. */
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
      spares.splice(at, 1);
      if (!stopped) log('tavlo: spare window', error);
    });
    return opening;
  }

  /** One after another: nobody is in a hurry for them. */
  function keepSpares() {
    if (!stopped && spares.length < SPARES) openSpare().then(keepSpares, () => {});
  }

  /** Not before: the next ones would take their time from the page that somebody waits for. */
  function keepSparesIn(ms: number) {
    clearTimeout(preparing);
    if (!stopped) preparing = setTimeout(keepSpares, ms);
  }

  return {
    async start() {
      openSpare();
      await shared;
    },

    async take() {
      const ready = spares.shift();
      try {
        // A spare window that failed or crashed says nothing about the next one.
        const page = await ready?.catch(() => null);
        if (page && !page.isLost()) return page;
        page?.close();
        // The browser can end while it opens one, and is there again for the next.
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

/** A snap may not write to the hidden folders of the user's home, but has one of its own there. */
export function profilesFolder({ isSnap }: InstalledBrowser, userDataFolder: string): string {
  return isSnap ? join(homedir(), 'snap', 'chromium', 'common', 'tavlo', basename(userDataFolder)) : userDataFolder;
}

/**
 * Each profile of the browser gives microphones and cameras ids of its own. A recorder is told which one the user chose
 * in another window, so it must know them by the same ids.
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
