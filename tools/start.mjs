// Runs Tavlo from the checkout: installs and builds what is missing, starts the local services unless the environment
// names others, and then starts the program. If the program asks for a restart, that happens here too, so that the
// services keep running.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createRequire } from 'node:module';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isRunning, noteRunning, takeTurn } from './running.mjs';
import { failSetUp, isSetUp, setUp } from './set-up.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const built = join(root, 'build', 'main');
const require = createRequire(import.meta.url);

if (process.platform === 'linux' && !process.env.DISPLAY) {
  console.error(
    'Tavlo needs a graphical desktop, but DISPLAY is not set. To try it on an invisible one, install xvfb and run:\n' +
      '  xvfb-run -s "-screen 0 1440x900x24" npm start\n' +
      'The tests (npm test) start their own desktop.',
  );
  process.exit(1);
}

const folder =
  process.env.TAVLO_SERVICES_FOLDER ??
  join(process.env.XDG_DATA_HOME ?? join(homedir(), '.local', 'share'), 'tavlo-services');
let running;

async function start({ again = false } = {}) {
  const endTurn = takeTurn();
  // If the program is already running, it only shows its window, so nothing is built.
  if (!isRunning()) await setUp();
  else if (!(await isSetUp()))
    console.log('Tavlo is still running. To use the new version, quit Tavlo and start it again.');

  const { findLocalServices, startLocalServices, environmentFor } = require(
    join(built, 'tools', 'services', 'index.js'),
  );
  // If there are services, the program is usually running already, and the new copy only shows its window. But if the
  // first copy has just ended, its services end too, and the new copy asks for another start (`again`). Services that
  // still exist then belong to a program with other data, which shares them with this one.
  const found = await findLocalServices(folder);
  const services = found ?? (await startLocalServices({ folder }));
  const environment = { ...environmentFor(services), ...process.env };
  if (found && !again) environment.TAVLO_SERVICES_OF_ANOTHER = '1';

  if (!isRunning()) console.log('Tavlo is starting. To quit, click “Quit app” in its settings, or press Ctrl+C here.');
  run();
  endTurn();

  function run() {
    // With source maps, the errors in the terminal name the lines of the sources, and not those of the build.
    const words = ['--enable-source-maps', join(built, 'app', 'entry.js'), ...process.argv.slice(2)];
    const child = spawn(process.execPath, words, {
      cwd: root,
      env: environment,
      stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
    });
    running = child;
    noteRunning(child.pid);
    /** How the program wants to end: 'quit', 'restart' or 'start anew'. Empty if it ends without saying so. */
    let wish = '';
    child.on('message', (message) => {
      wish = String(message);
    });
    // The process may take long to end, and the next copy doesn't wait for that.
    const closed = once(child, 'disconnect').then(() => wish !== 'restart' && services.close());
    // Only at this point have all messages of the program arrived.
    child.on('close', async (code) => {
      if (wish === 'restart') return run();
      if (wish === 'start anew') return start({ again: true }).catch(failSetUp);
      await closed;
      // A program that isn't packaged exits with 1 by design. If the user has quit it, that isn't a failure.
      process.exit(wish === 'quit' ? 0 : (code ?? 1));
    });
  }
}

await start().catch(failSetUp);
// Signals must end the program before this script, because the program needs the services until the end.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => {
    const isSent = running.kill(signal);
    if (!isSent) process.exit(1);
  });
}
