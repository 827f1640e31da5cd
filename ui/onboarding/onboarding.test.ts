import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openMainWindowPages, type StandIn } from '../../tests/main-window-page';

declare const standIn: StandIn;

let pages: Awaited<ReturnType<typeof openMainWindowPages>>;
beforeAll(async () => {
  pages = await openMainWindowPages(['--use-fake-device-for-media-stream']);
});
afterAll(() => pages?.close());

/** Clicks "Allow" in the row of one device. Other rows may still have the same button. */
const allow = (page: Page, what: string) =>
  page.locator('.permission-row', { hasText: what }).getByRole('button', { name: 'Allow' }).click();

test('asks for what recording needs, explains a failed sign-in, and shows the first steps only once', async () => {
  const higherModelOffer = { show: true, bytes: 5e9, downloading: false, progress: 0, error: '' };
  const answers = { microphoneAccess: 'not-determined', calendarStatus: null, higherModelOffer };
  const { page, errors } = await pages.open(answers, { firstSteps: true });
  await page.getByRole('button', { name: 'Show me' }).dblclick({ delay: 80 });
  // The second click hits the next step, and must not select a word there.
  expect(await page.evaluate(() => String(getSelection()))).toBe('');
  const goOn = page.getByRole('button', { name: 'Continue' });
  expect(await goOn.isDisabled()).toBe(true);
  // The screen is already allowed, and its button had the focus until that was known.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('Allow recording');

  // The browser refuses the microphone at first, as a user may do by mistake.
  await allow(page, 'Microphone');
  await page.getByText('Not yet').waitFor();
  await page.context().grantPermissions(['microphone']);
  await allow(page, 'Microphone');
  await goOn.click();
  await page.getByRole('button', { name: 'Back' }).click();
  await goOn.click();

  // Tavlo doesn't learn that the user has closed the provider's page, so they have to press "Cancel".
  await page.evaluate(() => {
    standIn.answers.slackConnect = () =>
      new Promise((_, reject) => {
        standIn.answers.cancelSignIns = () => reject(new Error('Sign-in was cancelled.'));
      });
    standIn.answers.calendarConnect = () => Promise.reject(new Error('Google did not answer.'));
  });
  await page.getByRole('button', { name: 'Connect' }).first().click();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('button', { name: 'Connect' }).nth(1).click();
  await page.getByText('Google did not answer.').waitFor();
  // The offer to download 5 GB for better summaries has to wait until the first steps are over.
  const offer = page.getByText('This computer can run');
  expect(await offer.count()).toBe(0);
  await page.getByRole('button', { name: 'Skip for now' }).click();
  expect(await page.getByRole('dialog').count()).toBe(0);
  await offer.waitFor();
  expect(await page.evaluate(() => localStorage.getItem('tavlo.onboarding.amira@northwind.example'))).toBe('1');
  expect(errors).toEqual([]);
});

test('keeps a service connected if an older status arrives late', async () => {
  const { page, errors } = await pages.open({ microphoneAccess: 'granted', slackConnect: true }, { firstSteps: true });
  await page.evaluate(() => {
    standIn.answers.slackStatus = () =>
      new Promise((answer) => Object.assign(window, { answerLate: () => answer({ connected: false }) }));
  });
  await page.getByRole('button', { name: 'Show me' }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  const slack = page.locator('.permission-row', { hasText: 'Slack' });
  await slack.getByRole('button', { name: 'Connect' }).click();
  await slack.getByText('Connected').waitFor();
  await page.evaluate('answerLate(); new Promise((shown) => requestIdleCallback(shown, { timeout: 1000 }))');
  expect(await slack.getByText('Connected').isVisible()).toBe(true);
  expect(errors).toEqual([]);
});

test('says that a computer has no microphone or camera, and lets the user continue', async () => {
  const noDevices = () =>
    Object.assign(navigator.mediaDevices, {
      enumerateDevices: async () => [],
      getUserMedia: () => Promise.reject(new DOMException('Requested device not found', 'NotFoundError')),
    });
  const { page } = await pages.open(
    { cameraAccess: 'unknown' },
    { firstSteps: true, prepare: async (opened) => void (await opened.addInitScript(noDevices)) },
  );
  await page.getByRole('button', { name: 'Show me' }).click();
  await page.getByText('No microphone found. You can plug one in later.').waitFor();
  await allow(page, 'Camera');
  await page.getByText('No camera found.').waitFor();
  expect(await page.getByText('to continue').isVisible()).toBe(false);
  expect(await page.getByRole('button', { name: 'Continue' }).isEnabled()).toBe(true);
});

test.each([
  ['never opens', 'new Promise(() => {})'],
  ['another program is using', `Promise.reject(new DOMException('Could not start audio source', 'NotReadableError'))`],
])('lets the user continue with a microphone that %s', async (_, opening) => {
  const { page } = await pages.open(
    { microphoneAccess: 'unknown' },
    {
      firstSteps: true,
      async prepare(opened) {
        await opened.clock.install();
        await opened.addInitScript(`navigator.mediaDevices.getUserMedia = () => ${opening}`);
      },
    },
  );
  await page.getByRole('button', { name: 'Show me' }).click();
  await allow(page, 'Microphone');
  await page.clock.runFor(10_000);
  await page.getByText('Could not use the microphone.').waitFor();
  expect(await page.getByRole('button', { name: 'Continue' }).isEnabled()).toBe(true);
});

test('closes the tour on its last page as well, with a link or with Escape', async () => {
  for (const leave of ['Skip for now', 'Escape']) {
    const { page } = await pages.open({ microphoneAccess: 'granted' }, { firstSteps: true });
    await page.getByRole('button', { name: 'Show me' }).click();
    await page.locator('button:focus', { hasText: 'Continue' }).waitFor();
    for (let step = 0; step < 4; step += 1) await page.keyboard.press('Enter');
    await page.getByRole('dialog', { name: 'Capture a video' }).waitFor();
    if (leave === 'Escape') await page.keyboard.press(leave);
    else await page.getByRole('button', { name: leave }).click();
    expect(await page.getByRole('dialog').count()).toBe(0);
    await page.getByRole('button', { name: 'Settings' }).click();
  }
});

test('holds back questions about meetings during the first steps, which end when a recording begins', async () => {
  const { page, push, requests } = await pages.open({}, { firstSteps: true });
  const [recording] = await page.evaluate(() => (standIn.answers.listRecordings as () => Promise<object[]>)());
  const welcome = page.getByRole('button', { name: 'Show me' });
  await welcome.waitFor();
  expect(await requests('showsFirstSteps')).toEqual([[true]]);
  await push('onRecordingLive', true);
  await push('onRecordingFinished', recording);
  await page.getByRole('dialog', { name: 'Share' }).waitFor();
  expect(await welcome.count()).toBe(0);
  await page.keyboard.press('Escape');
  expect(await requests('showsFirstSteps')).toEqual([[true], [false]]);
  expect(await welcome.count()).toBe(0);
});
