import { join } from 'node:path';
import { setTimeout as after } from 'node:timers/promises';
import { startProgram } from '../../../core/run-program';
import { prepareProfile } from './browser-setup';
import { findBrowsers } from './find-browser';
import { profilesFolder } from './page-pool';

/** If the browser is still running after this time, it has opened the page. */
const OPENED_AFTER_MS = 3_000;

/**
 * Shows web pages with the browser that draws our windows. This is for users who have no browser of their own, and for
 * root, because most browsers refuse to run for root. It uses a separate process and profile, so that no website has
 * contact with our own pages.
 */
export function createWebWindow(userDataFolder: () => string) {
  let isFirst = true;
  /** Resolves to whether the page is open now. */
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
    // A second page is shown by the browser that shows the first one. The program started for it exits at once.
    const { ended } = startProgram(installed.program, [...flags, '--new-window', address], { expected: 'any' });
    const result = await Promise.race([ended, after(OPENED_AFTER_MS, null, { ref: false })]);
    return result === null || result.status === 0;
  };
}
