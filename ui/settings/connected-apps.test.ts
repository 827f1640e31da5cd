import { afterAll, beforeAll, expect, test } from 'vitest';
import { openMainWindowPages, type StandIn } from '../../tests/main-window-page';

declare const standIn: StandIn;

let pages: Awaited<ReturnType<typeof openMainWindowPages>>;
beforeAll(async () => {
  pages = await openMainWindowPages();
});
afterAll(() => pages?.close());

const NOT_CONNECTED = { connected: false, email: '', clientIdSet: false };

async function openCard(answers: Record<string, unknown> = {}) {
  const calendarStatus = { google: NOT_CONNECTED, outlook: { ...NOT_CONNECTED, clientIdSet: true } };
  const opened = await pages.open({ calendarStatus, ...answers });
  await opened.page.getByRole('button', { name: 'Settings' }).click();
  const row = (name: string) => opened.page.locator('.connected-app', { hasText: name });
  return { ...opened, google: row('Google Calendar'), outlook: row('Microsoft Teams') };
}

test("connects a calendar in the browser, and says who has to set up one that can't be connected yet", async () => {
  const { page, google, outlook, errors } = await openCard();
  await google.getByRole('button', { name: 'Connect' }).click();
  await page.getByText('Connection setup is managed in the app console.').waitFor();

  await page.evaluate(() => {
    standIn.answers.calendarConnect = () => Promise.reject(new Error('Sign-in was not finished. Try again.'));
  });
  await outlook.getByRole('button', { name: 'Connect' }).click();
  await page.getByText('Sign-in was not finished. Try again.').waitFor();
  await page.evaluate(() => {
    const outlook = { connected: true, email: 'ann@northwind.example', clientIdSet: true };
    standIn.answers.calendarConnect = { provider: 'outlook', email: outlook.email };
    standIn.answers.calendarStatus = { google: { connected: false }, outlook };
  });
  await outlook.getByRole('button', { name: 'Connect' }).click();
  await outlook.getByText('Connected as ann@northwind.example').waitFor();
  await outlook.getByRole('button', { name: 'Disconnect' }).waitFor();
  await page.getByText('Sign-in was not finished. Try again.').waitFor({ state: 'detached' });
  expect(errors).toEqual([]);
});

test('lets a user who is no longer signed in enter a client of their own', async () => {
  const accountStatus = { signedIn: false, configured: true, unlocked: true, libraryMismatch: null };
  const { page, google, requests, errors } = await openCard({ accountStatus, setSettings: {} });
  await google.getByRole('button', { name: 'Connect' }).click();
  await page.getByText('Add a Google client ID, then connect.').waitFor();
  await google.getByLabel('Client ID').fill('own');
  await google.getByLabel('Client secret').fill('secret');
  await google.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => google.getByLabel('Client secret').inputValue()).toBe('');
  expect(await requests('setSettings')).toEqual([[{ googleClientId: 'own', googleClientSecret: 'secret' }]]);
  expect(errors).toEqual([]);
});

test('connects a calendar even if the user clicks before its state is known', async () => {
  const { page, requests, errors } = await pages.open({
    calendarConnect: { provider: 'outlook', email: 'ann@northwind.example' },
  });
  await page.evaluate(() => {
    const known = { google: { connected: false }, outlook: { connected: false, email: '', clientIdSet: true } };
    standIn.answers.calendarStatus = () => new Promise((resolve) => setTimeout(resolve, 1500, known));
  });
  await page.getByRole('button', { name: 'Settings' }).click();
  const outlook = page.locator('.connected-app', { hasText: 'Microsoft Teams' });
  await outlook.getByRole('button', { name: 'Connect' }).click();
  await expect.poll(() => requests('calendarConnect')).toHaveLength(1);
  expect(errors).toEqual([]);
});
