import { appVersion } from '../core/version';
import { isSmokeTest, run } from './smoke-test';

// Whoever reads our output can go away before us: a terminal that is closed, a pipe that ends. Unheard, the error of the
// next line would be logged, which fails again, and so on for ever.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

// Editors start scripts with a variable of this kind. Programs that we open would take it over, and not show a window.
for (const name of Object.keys(process.env)) if (name.endsWith('_RUN_AS_NODE')) delete process.env[name];

if (isSmokeTest()) {
  void run({
    name: 'tavlo',
    version: appVersion(),
    platform: process.platform,
    // Nothing has to come up first: the check works where there is no desktop, too.
    ready: async () => {},
    exit: (code) => process.exit(code),
  });
} else {
  void start();
}

/** The start check must not load the program, which would take the lock and open windows. */
async function start() {
  const { launchBrowser } = await import('./browser-first.js');
  const program = () => import('./main.js');
  const launched = launchBrowser({
    showMainWindow: async () => (await program()).showMainWindow(),
    desktopEnded: async () => (await program()).quit(),
  });
  // Reading the rest keeps everything else waiting, the launch too.
  await launched.catch(() => {});
  await (await program()).runProgram(launched);
}
