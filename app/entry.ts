import { appVersion } from '../core/version';
import { isSmokeTest, run } from './smoke-test';

// The terminal or the pipe that reads our output can close before the program ends. Without this listener, the error of
// the next write would be logged, which fails again, and so on forever.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

// Editors set such a variable when they start a script. Programs that we open would inherit it, and not show a window.
for (const name of Object.keys(process.env)) if (name.endsWith('_RUN_AS_NODE')) delete process.env[name];

if (isSmokeTest()) {
  void run({
    name: 'tavlo',
    version: appVersion(),
    platform: process.platform,
    // Nothing has to be ready first, so the check also works without a desktop.
    ready: async () => {},
    exit: (code) => process.exit(code),
  });
} else {
  void start();
}

/**
 * Starts the program. It's only imported here, because the import alone already reads the `.env` files and chooses the
 * data folder. The smoke test needs neither.
 */
async function start() {
  const { launchBrowser } = await import('./browser-first.js');
  const program = () => import('./main.js');
  const launched = launchBrowser({
    showAgain: async () => (await program()).showAgain(),
    desktopEnded: async () => (await program()).quitWithoutAsking(),
  });
  // Loading the rest of the program blocks everything else, so the browser is launched first. If that has failed,
  // `runProgram` tells the user.
  await launched.catch(() => {});
  await (await program()).runProgram(launched);
}
