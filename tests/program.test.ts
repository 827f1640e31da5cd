import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createBus } from '../platform/linux/desktop/bus';
import { openComputers } from './computers';
import { startNotifications } from './desktop';
import { makeMedia } from './media';

let computers: Awaited<ReturnType<typeof openComputers>>;

beforeAll(async () => {
  computers = await openComputers({ desktop: 'xfce' });
});
afterAll(() => computers?.close());

test('saves typed text and a sign-in that is being renewed, however the program ends', async () => {
  const person = { email: 'bo@tavlo.test', password: 'correct horse' };
  const { services } = computers;
  await services.addPerson(person);
  const program = await computers.add('second');
  const { click, evaluate, shows, until } = program;
  // Long enough for its export to take a while.
  makeMedia(join(program.videos, 'tavlo', 'film.mp4'), { seconds: 300, size: '1280x720', colour: 'navy' });
  writeFileSync(join(program.videos, 'tavlo', 'film.json'), '{"id":"film","video_key":"film.mp4"}');
  let ended = program.start();
  await click('Sign in');
  await program.signIn(person.email, person.password);
  let title = 'film';

  /**
   * Makes the service reject the current token once, so that the program must renew the sign-in before it gets an
   * answer.
   */
  const askWithNewSignIn = (delayMs = 0) => {
    services.disturb({ service: 'accountApi', path: '/growth/referral', status: 401, answer: {}, times: 1 });
    services.disturb({ service: 'accountApi', path: '/auth/refresh', delayMs, times: 1 });
    return evaluate('murri.growthReferral()');
  };
  const renewals = () => services.calls.filter(({ path }) => path === '/auth/refresh').length;

  const typeNote = async (text: string) => {
    await until(() => evaluate(`!!document.querySelector('.composer [contenteditable=true]')`));
    await evaluate(`{
      document.querySelector('.composer [contenteditable=true]').focus();
      document.execCommand('insertText', false, '${text}');
    }`);
  };
  const isNoted = (text: string) =>
    until(() => evaluate(`murri.loadAiNotes('film').then((all) => all.includes('${text}'))`));

  const ways = { restart: 'murri.restart()', quit: 'murri.quit()', 'the computer shuts down': '' };
  for (const [way, request] of Object.entries(ways)) {
    await click(title);
    await typeNote(`Noted before ${way}`);
    await until(() => evaluate(`!!document.querySelector('.page-head .editable-title')`));
    await evaluate(`document.querySelector('.page-head .editable-title').click()`);
    await until(() => evaluate(`!!document.querySelector('.page-head input.editable-title')`));
    title = `Before ${way}`;
    await evaluate(`{
      document.querySelector('.page-head input.editable-title').select();
      document.execCommand('insertText', false, '${title}');
    }`);
    const before = renewals();
    askWithNewSignIn(1_500).catch(() => {});
    await until(async () => renewals() > before);
    if (request) void evaluate(request).catch(() => {});
    else program.kill('SIGTERM');
    // The next copy is started at once, and waits until this one has ended.
    const next = program.start();
    await ended;
    ended = next;
    await shows(title);
    await isNoted(`Noted before ${way}`);
    // A refresh token only works once, so this fails if the program has lost the renewed one.
    expect(await askWithNewSignIn()).toMatchObject({ code: expect.any(String) });
  }
  // As with `nohup`, the program must outlive its terminal.
  program.kill('SIGHUP');
  await click(title);
  await typeNote('Noted on the way out');
  await click('Captures');
  await isNoted('Noted on the way out');

  await click(title);
  await click('Export');
  await shows('Exporting 0:');
  void evaluate('murri.quit()').catch(() => {});
  await shows('An export is still running. You would have to start it again.');
  await program.photograph('build/photos/quit-during-export.png');
  await click('Keep running');
  await shows('Exporting 0:');
  // When the computer shuts down, the program must not wait for an answer.
  program.kill('SIGTERM');
  expect(await ended).toBe(0);
});

test('signs up a new user in the browser, and shows everything unchanged after an offline restart', async () => {
  const program = await computers.add('first', { disk: 'slow' });
  const first = program.start();
  await program.sees('Create account');
  await program.until(program.hasTitleBar);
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

  // Closing the window hides it, and starting a second copy brings it back. The second copy ends silently.
  const desktop = createBus(program.session.socket);
  const { shown } = await startNotifications(desktop);
  await program.evaluate('window.heard = []; murri.onOutOfSight((how) => heard.push(how)); 0');
  for (let time = 0; time < 2; time += 1) {
    await program.closeWindow();
    await program.until(async () => !(await program.isVisible()));
    expect(await program.startSecondCopy()).toBe(0);
    await program.until(() => program.isVisible());
  }
  await program.until(() => program.evaluate(`heard.includes('closed')`));
  desktop.close();
  expect(shown).toMatchObject([{ body: expect.stringContaining('keeps running') }]);

  program.stopReading();
  await program.evaluate(`for (let line = 0; line < 5; line += 1) murri.recorderLog({ event: 'step' })`);
  expect(await program.evaluate('murri.getVersion()')).toEqual(expect.any(String));

  program.kill('SIGTERM');
  expect(await first).toBe(0);
  await computers.services.close();

  // Without the account service, the saved session must still open the program.
  program.start();
  await program.until(() => program.evaluate('murri.accountStatus().then((account) => account.unlocked)'));
  expect(await program.evaluate('murri.getSettings()')).toMatchObject({ darkMode: true, quality: 'sharp' });
  expect(await program.evaluate('document.documentElement.className')).toContain('theme-dark');
  await program.shows('No recordings yet');
  await program.photograph('build/photos/program-offline.png');
});
