import { interfaceFolder, isPackaged } from '../core/folders';
import { resolveUserDataPath } from '../core/user-data';
import { workIn } from '../core/working-folder';
import { createPlatform, type ShowAgain } from '../platform';
import { envFlag } from '../platform/content-protection';
import { needsSoftwareGpu } from '../platform/macos/mac-intel';
import { ensureRunningApp } from '../platform/macos/mac-privacy-plist';
import { applicationDataFolder, folderForOthers } from '../platform/system-folders';
import { followTimeZone } from '../platform/time-zone';
import { createBridge } from './bridge';
import { applyBakedPublicConfig, checkoutEnvFile, loadEnvFile, reloadRepoEnv } from './environment';

/**
 * The composition root begins here and goes on in `main.ts`. The browser takes longer to come up than everything else,
 * so it is on its way before the rest of the program is even read: import as little as possible.
 */

// What the system's list of running programs shows.
process.title = 'Tavlo';
// A restarted program reads the files below anew: after an update they hold other addresses.
export const environmentAtStart = { ...process.env };
followTimeZone();
// The environment decides where data lie and whom we talk to.
loadEnvFile(checkoutEnvFile);
ensureRunningApp({ packaged: isPackaged });
export const userData = resolveUserDataPath(isPackaged, applicationDataFolder(), process.env);
workIn(userData, folderForOthers(userData));
applyBakedPublicConfig(process.env, { packaged: isPackaged });
reloadRepoEnv();

export const platform = createPlatform();
export const bridge = createBridge();
export const forTests = !isPackaged && envFlag(process.env, 'TAVLO_E2E');

type Hooks = {
  /** The program was started once more: the user looks for the window of this copy. */
  showMainWindow: ShowAgain;
  desktopEnded: () => unknown;
};

const RUNS_ALREADY = {
  elsewhere:
    'Tavlo is already running in another session of yours on this computer. Quit it there, then start it here.',
  away: 'Tavlo is already running with the same files, probably on another computer that shares your home folder. Quit it there, then start it here.',
  silent: 'Tavlo is already running, but it does not answer. End it, or log out and in again, then start it once more.',
};

async function refuseStart(sentence: string): Promise<never> {
  await platform.dialogs.error('Tavlo could not start', sentence);
  process.exit(1);
}

/** Ends the program where it cannot run, or runs already. Settles when the browser is on its way. */
export async function launchBrowser({ showMainWindow, desktopEnded }: Hooks): Promise<void> {
  const readiness = platform.readiness();
  if (!readiness.ok) return refuseStart(readiness.sentence);
  const lock = await platform.takeInstanceLock(userData, showMainWindow);
  if (lock === 'shown') {
    console.log('Tavlo is already running, and has brought up its window.');
    process.exit(0);
  }
  if (lock !== 'taken') return refuseStart(RUNS_ALREADY[lock]);
  if (process.env.TAVLO_SERVICES_OF_ANOTHER) {
    // The copy that they were started for has ended, and takes them along.
    process.send?.('start anew');
    process.exit(0);
  }
  await platform.start({
    userDataFolder: userData,
    interfaceFolder,
    traffic: bridge.traffic,
    e2eRecording: forTests && envFlag(process.env, 'TAVLO_E2E_RECORDING'),
    packaged: isPackaged,
    softwareDrawing: needsSoftwareGpu(),
    desktopEnded,
  });
}
