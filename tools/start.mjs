// Runs Tavlo from the checkout: installs and builds what is missing, starts the local services, unless the environment
// names others, and then the program. A restart asked for by the program itself happens here, so that the services live
// on.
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
    'Tavlo needs a graphical desktop, and DISPLAY names none. To try it on a private one, install xvfb and run:\n' +
      '  xvfb-run -s "-screen 0 1440x900x24" npm start\n' +
      'The tests (npm test) bring their own.',
  );
  process.exit(1);
}

const folder =
  process.env.TAVLO_SERVICES_FOLDER ??
  join(process.env.XDG_DATA_HOME ?? join(homedir(), '.local', 'share'), 'tavlo-services');
let running;

async function start({ again = false } = {}) {
  const endTurn = takeTurn();
  // The running one shows its window then, as it was built.
  if (!isRunning()) await setUp();
  else if (!(await isSetUp())) console.log('Tavlo is still running. Quit it and start again to use the new version.');

  const { findLocalServices, startLocalServices, environmentFor } = require(
    join(built, 'tools', 'services', 'index.js'),
  );
  // Started a second time, the program mostly just shows the window of the first copy. If that one turns out to have
  // ended, its services are gone as well; those that stay belong to a program with other data, and are shared.
  const found = await findLocalServices(folder);
  const services = found ?? (await startLocalServices({ folder }));
  const environment = { ...environmentFor(services), ...process.env };
  if (found && !again) environment.TAVLO_SERVICES_OF_ANOTHER = '1';

  if (!isRunning()) console.log('Tavlo is starting. It ends with “Quit app” in its settings, or here with Ctrl+C.');
  run();
  endTurn();

  function run() {
    const child = spawn(process.execPath, [join(built, 'app', 'entry.js'), ...process.argv.slice(2)], {
      cwd: root,
      env: environment,
      stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
    });
    running = child;
    noteRunning(child.pid);
    let wish = '';
    child.on('message', (message) => {
      wish = String(message);
    });
    // Its process can take long to be gone, and the next copy doesn't wait for that.
    const closed = once(child, 'disconnect').then(() => wish !== 'restart' && services.close());
    // Only then has all been heard that it has said.
    child.on('close', async (code) => {
      if (wish === 'restart') return run();
      if (wish === 'start anew') return start({ again: true }).catch(failSetUp);
      await closed;
      // Quitting an unpackaged run answers 1 by design; asked for by the user, that is no failure.
      process.exit(wish === 'quit' ? 0 : (code ?? 1));
    });
  }
}

await start().catch(failSetUp);
// Whatever ends this script must end the program first: it needs the services to the last.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => running.kill(signal) || process.exit(1));
}
