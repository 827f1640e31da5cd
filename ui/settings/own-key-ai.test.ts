import { afterAll, beforeAll, expect, test } from 'vitest';
import { openMainWindowPages, type StandIn } from '../../tests/main-window-page';

declare const standIn: StandIn;

const SETTINGS = {
  database: 'sqlite',
  activeWorkspaceOrgId: 'studio',
  summaryApiBase: 'https://api.Anthropic.com/v1',
  summaryApiKeySet: true,
  summaryModel: 'claude-mine',
  workspaceConnectionProviders: ['claude', 'openai'],
};

let pages: Awaited<ReturnType<typeof openMainWindowPages>>;
beforeAll(async () => {
  pages = await openMainWindowPages();
});
afterAll(() => pages?.close());

test('never sends the key of one AI vendor to the other, and connects Slack with a click', async () => {
  const slackStatus = { connected: false, hasCredentials: true, canSignIn: true, needsSignIn: true };
  const { page, requests, errors } = await pages.open({ getSettings: SETTINGS, slackStatus, slackConnect: {} });
  await page.evaluate((settings) => {
    standIn.answers.setSettings = (patch: object) => ({ ...settings, ...patch });
  }, SETTINGS);
  await page.getByRole('button', { name: 'Settings' }).click();
  const card = page.getByRole('region', { name: 'Connect apps' });
  const row = (name: string) => card.locator('.connected-app').filter({ has: page.getByText(name, { exact: true }) });

  expect(await row('Cursor').count()).toBe(0);
  await row('ChatGPT').getByRole('button', { name: 'Connect' }).click();
  await card.getByLabel('API key').fill('for ChatGPT');
  await row('Claude').getByRole('button', { name: 'Manage' }).click();
  expect(await card.getByLabel('API key').inputValue()).toBe('');
  await row('Claude').getByText('Workspace').waitFor();
  await card.screenshot({ path: 'build/photos/connected-apps.png' });
  await card.getByRole('button', { name: 'Save' }).click();
  await row('Claude').getByRole('button', { name: 'Manage' }).waitFor();

  await row('ChatGPT').getByRole('button', { name: 'Connect' }).click();
  await card.getByLabel('API key').fill('for ChatGPT');
  await card.getByRole('button', { name: 'Save' }).click();
  await row('ChatGPT').getByText('Connected').waitFor();
  expect((await requests('setSettings')).flat()).toEqual([
    { summaryApiBase: 'https://api.anthropic.com/v1', summaryModel: 'claude-mine' },
    { summaryApiBase: 'https://api.openai.com/v1', summaryModel: 'gpt-4o-mini', summaryApiKey: 'for ChatGPT' },
  ]);

  await page.evaluate(() => {
    standIn.answers.slackConnect = () => Promise.reject(new Error('access_denied'));
  });
  await row('Slack').getByRole('button', { name: 'Add to Slack' }).click();
  await expect.poll(async () => (await requests('slackConnect')).length).toBe(1);
  expect(await page.getByText('access_denied').count()).toBe(0);

  await page.evaluate(() => {
    standIn.answers.slackConnect = {};
    standIn.answers.slackStatus = { connected: true, user: 'amira', canSignIn: true };
  });
  await row('Slack').getByRole('button', { name: 'Add to Slack' }).click();
  await row('Slack').getByText('Connected as amira').waitFor();
  expect(errors).toEqual([]);
});
