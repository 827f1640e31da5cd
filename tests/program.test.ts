import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createBus } from '../platform/linux/bus';
import { environmentFor, type LocalServices, startLocalServices } from '../tools/services';
import { startBus, startPanel } from './desktop';
import { openTestDisplay, type TestDisplay } from './display';
import { programIn } from './program';

let display: TestDisplay;
let bus: Awaited<ReturnType<typeof startBus>>;
let panel: ReturnType<typeof createBus>;
let services: LocalServices;
let browser: Browser;
let page: Page;
let program: ReturnType<typeof programIn>;
const folder = mkdtempSync(join(tmpdir(), 'tavlo-program-'));
const opened = join(folder, 'opened');

beforeAll(async () => {
  const { build } = await import('../tools/build.mjs');
  await build();
  display = await openTestDisplay();
  bus = await startBus();
  panel = createBus(bus.socket);
  await startPanel(panel);
  await unlockKeyring(bus.environment);
  services = await startLocalServices({
    folder: join(folder, 'services'),
    ports: { accountApi: 0, webConsole: 0, hostedAi: 0, hostedAuth: 0 },
  });
  browser = await chromium.launch({ executablePath: '/usr/bin/chromium' });
  page = await browser.newPage();

  // The user's own browser, as far as the program can tell.
  const programs = join(folder, 'bin');
  mkdirSync(programs);
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> "${opened}"\n`);
  chmodSync(join(programs, 'xdg-open'), 0o755);
  program = programIn(
    {
      ...environmentFor(services),
      DISPLAY: display.name,
      DBUS_SESSION_BUS_ADDRESS: bus.environment.DBUS_SESSION_BUS_ADDRESS,
      PATH: `${programs}:${process.env.PATH}`,
    },
    folder,
  );
}, 180_000);

afterAll(async () => {
  program?.kill();
  await browser?.close();
  await services?.close();
  panel?.close();
  await bus?.stop();
  display?.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

async function unlockKeyring(env: NodeJS.ProcessEnv) {
  const { spawn } = await import('node:child_process');
  const daemon = spawn('gnome-keyring-daemon', ['--unlock', '--components=secrets'], {
    env,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  daemon.stdin.end('\n');
  await new Promise((done) => daemon.on('exit', done));
}

const addressOpened = () =>
  program.until(async () => existsSync(opened) && readFileSync(opened, 'utf8').trim().split('\n').at(-1));

test('a new user signs up in the browser, comes back offline, and finds everything as it was', async () => {
  const first = program.start();
  await program.click('Create account');
  await page.goto((await addressOpened()) as string);
  await page.getByLabel('Your name').fill('Ann Example');
  await page.getByLabel('Email').fill('ann@tavlo.test');
  await page.getByLabel('Password').fill('correct horse');
  await page.getByRole('button', { name: 'Create account' }).click();
  await page.getByRole('heading', { name: "You're signed in" }).waitFor();
  await program.until(() => program.evaluate('murri.accountStatus().then((account) => account.unlocked)'));
  await program.evaluate('murri.setSettings({ darkMode: true, quality: "sharp" })');
  await program.photograph('build/photos/program-signed-in.png');

  // Closing hides, a second launch brings the window back, and the second copy is gone without a word.
  await program.closeWindow();
  expect(await program.isVisible()).toBe(false);
  const second = programIn({ DISPLAY: display.name, TAVLO_USER_DATA: join(folder, 'data') }, folder);
  expect(await second.start()).toBe(0);
  await program.until(() => program.isVisible());

  program.kill('SIGTERM');
  expect(await first).toBe(0);
  await services.close();

  // Without the account service the saved session still opens the program.
  program.start();
  await program.until(() => program.evaluate('murri.accountStatus().then((account) => account.unlocked)'));
  expect(await program.evaluate('murri.getSettings()')).toMatchObject({ darkMode: true, quality: 'sharp' });
  expect(await program.evaluate('document.documentElement.className')).toContain('theme-dark');
  await program.shows('No recordings yet');
  await program.photograph('build/photos/program-offline.png');
}, 120_000);
