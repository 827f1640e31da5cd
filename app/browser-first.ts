import { interfaceFolder, isPackaged } from '../core/folders';
import { resolveUserDataPath } from '../core/user-data';
import { setWorkingFolders } from '../core/working-folder';
import { createPlatform, type ShowAgain } from '../platform';
import { envFlag } from '../platform/content-protection';
import { needsSoftwareGpu } from '../platform/macos/mac-intel';
import { ensureRunningApp } from '../platform/macos/mac-privacy-plist';
import { applicationDataFolder, folderForOthers } from '../platform/system-folders';
import { followTimeZone } from '../platform/time-zone';
import { createBridge } from './bridge';
import { applyBakedPublicConfig, checkoutEnvFile, loadEnvFile, readBothEnvFiles } from './environment';

/**
 * The program starts here and continues in `main.ts`. The browser takes longer to start than everything else, so it is
 * launched before the rest of the program is even loaded. Import as little as possible here.
 *
 * Importing this file already fills `process.env` and chooses the data folder. `launchBrowser` does the rest.
 */

// The name in the system's list of running programs.
process.title = 'Tavlo';
// A restarted program gets this environment and reads the files below again, which an update can change.
export const environmentAtStart = { ...process.env };
followTimeZone();
// The environment decides where data is stored and which services are used.
loadEnvFile(checkoutEnvFile);
ensureRunningApp({ packaged: isPackaged });
export const userData = resolveUserDataPath(isPackaged, applicationDataFolder(), process.env);
setWorkingFolders(userData, folderForOthers(userData));
applyBakedPublicConfig(process.env, { packaged: isPackaged });
// The `.env` beside the build only fills what the sources above have left empty.
readBothEnvFiles();

export const platform = createPlatform();
export const bridge = createBridge();
export const forTests = !isPackaged && envFlag(process.env, 'TAVLO_E2E');

type Hooks = {
  /** The user has started the program again, and expects to see the window of this copy. */
  showAgain: ShowAgain;
  desktopEnded: () => unknown;
};

const RUNS_ALREADY = {
  elsewhere:
    'Tavlo is already running in another session of yours on this computer. Quit it there, then start it here.',
  away: 'Tavlo is already running with the same files, probably on another computer that shares your home folder. Quit it there, then start it here.',
  silent: 'Tavlo is already running, but it is not responding. End it, or log out and back in, then start it again.',
};

async function refuseStart(sentence: string): Promise<never> {
  await platform.dialogs.error('Tavlo could not start', sentence);
  process.exit(1);
}

/** Launches the browser. Ends the program if it can't run here or is already running. */
export async function launchBrowser({ showAgain, desktopEnded }: Hooks): Promise<void> {
  const readiness = platform.readiness();
  if (!readiness.ok) return refuseStart(readiness.sentence);
  const lock = await platform.takeInstanceLock(userData, showAgain);
  if (lock === 'shown') {
    console.log('Tavlo is already running. Its window is open now.');
    process.exit(0);
  }
  if (lock !== 'taken') return refuseStart(RUNS_ALREADY[lock]);
  if (process.env.TAVLO_SERVICES_OF_ANOTHER) {
    // This copy was to share the local services of a running one. That one has ended, and its services end with it.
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
