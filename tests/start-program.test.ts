import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { eventually, removeFolder, startBus } from './desktop';
import { openTestDisplay } from './display';

const home = mkdtempSync(join(tmpdir(), 'tavlo-start-'));
const scripts: ChildProcess[] = [];
let display: Awaited<ReturnType<typeof openTestDisplay>>;
let bus: Awaited<ReturnType<typeof startBus>>;

beforeAll(async () => {
  display = await openTestDisplay();
  bus = await startBus();
});
afterAll(async () => {
  for (const script of scripts) {
    if (script.exitCode !== null) continue;
    script.kill('SIGINT');
    await once(script, 'exit');
  }
  await bus.stop();
  display.close();
  await removeFolder(home);
});

/** Starts the program like `npm start` does. */
function start({ lingersMs = 0 } = {}) {
  // Simulates a busy computer, which takes some time to remove a process that has ended.
  const linger = `process.on('exit', () => process.send && Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ${lingersMs}))`;
  const script = spawn(process.execPath, ['tools/start.mjs'], {
    env: {
      ...process.env,
      HOME: home,
      XDG_DATA_HOME: join(home, 'share'),
      TAVLO_USER_DATA: join(home, 'data'),
      TAVLO_TEST_MODELS: '1',
      DISPLAY: display.name,
      DBUS_SESSION_BUS_ADDRESS: bus.environment.DBUS_SESSION_BUS_ADDRESS,
      NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(linger)}`,
    },
    stdio: 'ignore',
  });
  scripts.push(script);
  return script;
}

/** Whether the program that this script has started is ready, and its account service answers. */
async function hasServices({ pid }: ChildProcess) {
  const program = execFileSync('pgrep', ['-x', 'Tavlo', '-P', String(pid)], { encoding: 'utf8' }).trim();
  // Only the program that holds the lock starts a browser.
  execFileSync('pgrep', ['-P', program]);
  const address = /ADMIN_API_URL=([^\0]+)/.exec(readFileSync(`/proc/${program}/environ`, 'utf8'))?.[1];
  // Until the program has installed its signal handlers, an interrupt would kill it without cleanup. This checks the
  // handler for SIGHUP, because Node always catches SIGINT itself.
  const caught = /SigCgt:\t(\w+)/.exec(readFileSync(`/proc/${program}/status`, 'utf8'))?.[1];
  const endsInOrder = (Number.parseInt(caught?.slice(-1) ?? '', 16) & 1) !== 0;
  return endsInOrder && (await fetch(`${address}/local-services`)).ok;
}
const isUp = (script: ChildProcess) => eventually(() => hasServices(script).catch(() => false), 30_000);

test('starts again while the previous copy is still ending, with services that keep running', async () => {
  // Starts again early, while the first copy still answers, and late, when only its services are left.
  for (const [pauseMs, lingersMs] of [
    [0, 0],
    [300, 3_000],
  ]) {
    const first = start({ lingersMs });
    expect(await isUp(first)).toBe(true);
    const ended = once(first, 'exit');
    first.kill('SIGINT');
    await new Promise((later) => setTimeout(later, pauseMs));
    const second = start();
    await ended;
    expect(await isUp(second)).toBe(true);
    second.kill('SIGINT');
    await once(second, 'exit');
  }
});

test('lets only one process prepare the checkout, and makes the second one wait until the first has ended', async () => {
  const prepare = `import { takeTurn } from './tools/running.mjs';
    takeTurn();
    console.log('at work');
    setInterval(() => {}, 1_000);`;
  const begin = () =>
    spawn(process.execPath, ['--input-type=module', '-e', prepare], { stdio: ['ignore', 'pipe', 'inherit'] });
  const first = begin();
  expect(String(await once(first.stdout, 'data'))).toBe('at work\n');
  const second = begin();
  expect(String(await once(second.stdout, 'data'))).toMatch(/^Waiting/);
  first.kill('SIGKILL');
  expect(String(await once(second.stdout, 'data'))).toBe('at work\n');
  second.kill();
});
