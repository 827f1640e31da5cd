import { join } from 'node:path';
import { setTimeout as after } from 'node:timers/promises';
import { startProgram } from '../../../core/run-program';
import { profilesFolder } from './browser-pages';
import { prepareProfile } from './browser-setup';
import { findBrowsers } from './find-browser';

/** A browser that still runs then has opened the page. */
const OPENED_AFTER_MS = 3_000;

/**
 * For people without a browser of their own, and for root, whom most refuse: the engine that draws our windows also
 * shows pages of the web. It does so in a process and a profile apart, where no site ever meets our own pages.
 */
export function createWebWindow(userDataFolder: () => string) {
  let isFirst = true;
  /** Answers whether the page is open now. */
  return async function openWebWindow(address: string): Promise<boolean> {
    const [installed] = findBrowsers();
    if (!installed) return false;
    const profileFolder = join(profilesFolder(installed, userDataFolder()), 'web-browser');
    if (isFirst) prepareProfile(profileFolder);
    isFirst = false;
    const flags = [
      `--user-data-dir=${profileFolder}`,
      '--ozone-platform=x11',
      '--password-store=basic',
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-dev-shm-usage',
      '--hide-crash-restore-bubble',
      // The sandbox does not work for root. The other flag hides the warning about it.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ];
    // The second page goes to the browser that shows the first one; the program started for it then ends at once.
    const { ended } = startProgram(installed.program, [...flags, '--new-window', address], { expected: 'any' });
    const result = await Promise.race([ended, after(OPENED_AFTER_MS, null, { ref: false })]);
    return result === null || result.status === 0;
  };
}
