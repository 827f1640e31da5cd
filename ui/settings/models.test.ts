import { afterAll, beforeAll, expect, test } from 'vitest';
import type { OnDeviceStatus } from '../../summarise/models/on-device-downloads';
import { openMainWindowPages, type StandIn } from '../../tests/main-window-page';

declare const standIn: StandIn;

const STATUS = {
  models: [
    { id: 'fast', bytes: 3_026_881_888, approxRamLabel: '4 GB', present: true },
    { id: 'accurate', bytes: 4_237_063_776, approxRamLabel: '6 GB', present: false },
  ],
  higherModel: null,
  installedId: 'fast',
  selectedId: 'fast',
  recommendedId: 'accurate',
  builtInRapid: false,
  allowBoth: true,
  freeDisk: 9_000_000_000,
  downloading: false,
  progress: 0,
  activeId: '',
  error: '',
} as unknown as OnDeviceStatus;
const LOADING: OnDeviceStatus = { ...STATUS, downloading: true, activeId: 'accurate' };

let pages: Awaited<ReturnType<typeof openMainWindowPages>>;
beforeAll(async () => {
  pages = await openMainWindowPages();
});
afterAll(() => pages?.close());

async function openCard(status: OnDeviceStatus, answer = LOADING) {
  const opened = await pages.open({ onDeviceStatus: status, onDeviceDownload: answer, onDeviceCancel: true });
  await opened.page.getByRole('button', { name: 'Settings' }).click();
  const card = opened.page.locator('#on-device-ai');
  return { ...opened, card, download: card.getByRole('button', { name: 'Download Accurate Tavlo AI (4.2 GB)' }) };
}

test('asks before it downloads a second model, shows the progress, and lets the user cancel', async () => {
  const { page, card, download, push, requests, errors } = await openCard(STATUS);
  await download.click();
  const question = page.getByRole('dialog', { name: 'Download both models?' });
  expect(await question.innerText()).toContain('(about 7.3\u00a0GB together). Free space now: 9.0\u00a0GB.');
  await question.getByRole('button', { name: 'Cancel' }).click();
  expect(await requests('onDeviceDownload')).toEqual([]);
  await download.click();
  await question.getByRole('button', { name: 'Download anyway' }).click();
  expect(await requests('onDeviceDownload')).toEqual([['accurate', { replaceOther: false }]]);

  await push('onOnDeviceProgress', { ...LOADING, progress: 0.416 });
  await card.getByText('Downloading Accurate Tavlo AI: 42%').waitFor();
  expect(await page.locator('.download-bar').innerText()).toBe('Downloading Accurate Tavlo AI: 42%');
  await card.getByRole('button', { name: 'Cancel' }).click();
  expect(await requests('onDeviceCancel')).toHaveLength(1);

  await push('onOnDeviceProgress', { ...STATUS, error: 'Could not download on-device AI.' });
  await card.getByText('The download continues where it stopped').waitFor();
  await page.locator('.download-bar').getByRole('button', { name: 'OK' }).click();
  expect(await page.locator('.download-bar').count()).toBe(0);
  await push('onOnDeviceProgress', { ...STATUS, error: 'wifi' });
  await page.locator('.download-bar', { hasText: 'Downloads wait for Wi-Fi.' }).waitFor();
  expect(await page.getByRole('progressbar').count()).toBe(0);
  expect(errors).toEqual([]);
});

test('replaces the other model if one is built in, and downloads only one at a time', async () => {
  const { page, download, requests } = await openCard(
    { ...STATUS, builtInRapid: true, allowBoth: false },
    { ...LOADING, activeId: 'fast' },
  );
  await download.click();
  await page.getByText('Models are downloaded one at a time.').waitFor();
  expect(await requests('onDeviceDownload')).toEqual([['accurate', { replaceOther: true }]]);
});

test('offers the larger model only once, and says when its download has ended', async () => {
  const offer = { show: true, bytes: 5_761_057_728, downloading: false, progress: 0, error: '' };
  const { page, push, errors } = await pages.open({
    higherModelOffer: offer,
    higherModelAccept: { ...offer, show: false, downloading: true },
  });
  const banner = page.locator('.banner');
  await banner.getByText('a larger model for better summaries offline (5.8 GB). Want it?').waitFor();
  await banner.getByRole('button', { name: 'Yes' }).click();
  await push('onHigherModelProgress', { progress: 0.5 });
  await banner.getByText('Downloading the higher-quality model… 50%').waitFor();
  await push('onHigherModelProgress', { progress: 0.5, error: 'not enough disk' });
  await banner.getByText('Tavlo will keep using the current model.').waitFor();
  await push('onHigherModelProgress', { progress: 1, done: true });
  await expect.poll(() => banner.count()).toBe(0);
  await page.getByText('The larger model is ready.').waitFor();
  expect(errors).toEqual([]);
});

test('lists the larger model as the one in use, and deletes it', async () => {
  const higherModel = { id: 'gemma-2-9b-it-q4', bytes: 5_761_057_728, isInUse: true };
  const { page, card, requests } = await openCard({ ...STATUS, selectedId: null, higherModel });
  await page.evaluate((status) => Object.assign(standIn.answers, { onDeviceDelete: status }), STATUS);
  const row = card.locator('.setting-row', { hasText: 'Larger model' });
  expect(await row.innerText()).toContain('5.8\u00a0GB');
  const suggestion = card.getByText('Suggested for this device: Accurate Tavlo AI.');
  expect(await suggestion.count()).toBe(0);
  expect(await card.getByRole('button', { pressed: true }).allInnerTexts()).toEqual(['Larger model']);
  await row.getByRole('button', { name: 'Delete' }).click();
  await row.waitFor({ state: 'detached' });
  await suggestion.waitFor();
  expect(await requests('onDeviceDelete')).toEqual([['gemma-2-9b-it-q4']]);
});

test('turns the search by meaning back on if the choice could not be saved', async () => {
  const searchModelStatus = { present: true, bytes: 346_392_202, enabled: true, downloading: false, error: '' };
  const { page } = await pages.open({ searchModelStatus }, { query: 'show=widgets' });
  const toggle = page.getByRole('button', { name: 'Search by meaning' });
  await page.evaluate(() => {
    standIn.answers.setSettings = () => new Promise((_, reject) => Object.assign(window, { fail: reject }));
  });
  await toggle.click();
  expect(await toggle.getAttribute('aria-pressed')).toBe('false');
  await page.evaluate('fail(new Error("The disk is full."))');
  await expect.poll(() => toggle.getAttribute('aria-pressed')).toBe('true');
});

test.each<[reason: string, what: string, event: string, news: unknown]>([
  ['both-failed', 'the next summary', 'onLocalAiFailed', null],
  [
    'private',
    'a change of user',
    'onAccountStatus',
    { signedIn: true, configured: true, unlocked: true, userId: 'tom' },
  ],
])('the notice that AI failed (%s) only offers "Dismiss", and disappears with %s', async (reason, _, event, news) => {
  const { page, push } = await pages.open({
    higherModelOffer: { show: true, bytes: 5e9, downloading: false, progress: 0, error: '' },
  });
  await page.getByText('This computer can run').waitFor();
  await push('onLocalAiFailed', { reason });
  const notice = page.getByRole('alert').filter({ hasText: 'on-device model' });
  await notice.waitFor();
  expect(await notice.getByRole('button').allInnerTexts()).toEqual(['Dismiss']);
  await push(event, news);
  await notice.waitFor({ state: 'detached' });
});

test('leads from a failure of on-device AI to the switch of Tavlo AI, and updates the other settings', async () => {
  const { page, push, requests, errors } = await pages.open({
    // As soon as this offer is visible, the other banners are there, too.
    higherModelOffer: { show: true, bytes: 5e9, downloading: false, progress: 0, error: '' },
    tavloAiAccess: { enabled: false, reason: 'off' },
    tavloAiOptIn: { enabled: true, reason: 'opt_in' },
    tavloAiUsage: { signedIn: true, allowance: 3, used: 2 },
  });
  await page.getByText('This computer can run').waitFor();
  await push('onLocalAiFailed', { message: 'This summary could not be written.', reason: 'disabled' });
  await page.getByRole('alert').getByRole('button', { name: 'Turn on Tavlo AI' }).click();
  const card = page.locator('#tavlo-ai');
  await card.getByText('Tavlo AI is off.').waitFor();
  expect(await page.getByRole('meter').count()).toBe(0);
  await page.evaluate(() => {
    standIn.answers.getSettings = { workOffline: true };
  });
  await card.getByRole('button', { name: 'Tavlo AI add-on', pressed: false }).click();
  await page.getByText("67% of this month's Tavlo AI used").waitFor();
  await card.getByRole('button', { name: 'Tavlo AI add-on', pressed: true }).waitFor();
  expect(await requests('tavloAiOptIn')).toEqual([[true]]);
  await page.getByRole('button', { name: 'Work offline', pressed: true }).waitFor();
  expect(errors).toEqual([]);
});
