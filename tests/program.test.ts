import { afterAll, beforeAll, expect, test } from 'vitest';
import { openComputers } from './computers';

let computers: Awaited<ReturnType<typeof openComputers>>;

beforeAll(async () => {
  computers = await openComputers();
}, 180_000);
afterAll(() => computers?.close());

test('a new user signs up in the browser, comes back offline, and finds everything as it was', async () => {
  const program = await computers.add('first');
  const first = program.start();
  await program.click('Create account');
  await computers.page.goto(await program.addressOpened());
  await computers.page.getByLabel('Your name').fill('Ann Example');
  await computers.page.getByLabel('Email').fill('ann@tavlo.test');
  await computers.page.getByLabel('Password').fill('correct horse');
  await computers.page.getByRole('button', { name: 'Create account' }).click();
  await computers.page.getByRole('heading', { name: "You're signed in" }).waitFor();
  await program.until(() => program.evaluate('murri.accountStatus().then((account) => account.unlocked)'));
  await program.evaluate('murri.setSettings({ darkMode: true, quality: "sharp" })');
  await program.photograph('build/photos/program-signed-in.png');
  await program.until(() => program.evaluate('murri.whisperStatus().then((speechTools) => speechTools.liveReady)'));
  await program.until(() =>
    program.evaluate('murri.onDeviceStatus().then(({ installedId }) => installedId === "fast")'),
  );

  // Closing hides, a second launch brings the window back, and the second copy is gone without a word.
  await program.closeWindow();
  await program.until(async () => !(await program.isVisible()));
  expect(await program.startSecondCopy()).toBe(0);
  await program.until(() => program.isVisible());

  program.stopReading();
  await program.evaluate(`for (let line = 0; line < 5; line += 1) murri.recorderLog({ event: 'step' })`);
  expect(await program.evaluate('murri.getVersion()')).toEqual(expect.any(String));

  program.kill('SIGTERM');
  expect(await first).toBe(0);
  await computers.services.close();

  // Without the account service the saved session still opens the program.
  program.start();
  await program.until(() => program.evaluate('murri.accountStatus().then((account) => account.unlocked)'));
  expect(await program.evaluate('murri.getSettings()')).toMatchObject({ darkMode: true, quality: 'sharp' });
  expect(await program.evaluate('document.documentElement.className')).toContain('theme-dark');
  await program.shows('No recordings yet');
  await program.photograph('build/photos/program-offline.png');
}, 120_000);
