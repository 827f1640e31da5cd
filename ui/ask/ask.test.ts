import { afterAll, beforeAll, expect, test } from 'vitest';
import { openMainWindowPages, type StandIn } from '../../tests/main-window-page';

declare const standIn: StandIn;

const ANSWER = {
  answer: 'Omar promised to send the report [Budget, 2025-12-10].',
  sources: [
    { id: 'm1', title: 'Budget', date: '2025-12-10' },
    { id: 'meeting-3', title: 'Export', date: '' },
  ],
  via: 'tavlo',
};
const SHOWN = 'Omar promised to send the report [Budget, Wed, Dec 10, 2025].';

let pages: Awaited<ReturnType<typeof openMainWindowPages>>;
beforeAll(async () => {
  pages = await openMainWindowPages();
});
afterAll(() => pages?.close());

async function openAsk(answers: Record<string, unknown>) {
  const opened = await pages.open({ meetingAskStatus: { available: true, reason: null }, ...answers });
  const launcher = opened.page.getByRole('button', { name: 'Ask', exact: true });
  expect(await launcher.count()).toBe(0);
  await opened.page.getByRole('button', { name: 'Meetings' }).click();
  await launcher.click();
  return { ...opened, launcher, field: opened.page.getByLabel('Ask about your meetings') };
}

test('answers a question, and opens a meeting on which the answer is based', async () => {
  const { page, field, requests, errors } = await openAsk({ meetingAsk: ANSWER });
  await field.press('Enter');
  // The end of a longer question would never be sent.
  await page.keyboard.insertText('A pasted letter. '.repeat(100));
  expect(await field.inputValue()).toHaveLength(1000);
  await field.fill('What did Omar promise?');
  await field.press('Enter');
  await page.getByText(SHOWN).waitFor();
  expect(await requests('meetingAsk')).toEqual([['What did Omar promise?', '']]);
  expect(await page.getByRole('listitem').allInnerTexts()).toEqual(['Budget (Wed, Dec 10, 2025)', 'Export']);
  // The usual window, enlarged to 200 %.
  await page.setViewportSize({ width: 590, height: 380 });
  await page.getByRole('button', { name: 'Export', exact: true }).click({ timeout: 5000 });
  await page.getByRole('heading', { name: 'How to export a report' }).waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => field.count()).toBe(0);
  expect(errors).toEqual([]);
});

test('only covers the page where the mascot is visible', async () => {
  const { page } = await pages.open();
  await page.getByRole('button', { name: 'Meetings' }).click();
  const isMascotAt = (part: number) =>
    page.locator('.ask-launcher > button').evaluate((button, part) => {
      const { x, y, width, height } = button.getBoundingClientRect();
      return button.contains(document.elementFromPoint(x + width / 2, y + height * part));
    }, part);
  expect([await isMascotAt(0.3), await isMascotAt(0.7)]).toEqual([false, true]);
  // It moves up, but stays under a mouse that is at the edge of the window.
  await page.getByRole('button', { name: 'Ask', exact: true }).click();
  await expect.poll(() => isMascotAt(0.3)).toBe(true);
  expect(await isMascotAt(1.1)).toBe(true);
});

test('shows a long answer from its beginning', async () => {
  const { page, field } = await openAsk({ meetingAsk: { ...ANSWER, answer: 'Omar promised it.\n'.repeat(50) } });
  await field.fill('What did Omar promise?');
  await field.press('Enter');
  await page.locator('.ask-answer').waitFor();
  const top = (selector: string) => page.locator(selector).evaluate((found) => found.getBoundingClientRect().top);
  await expect.poll(async () => (await top('.ask-question')) - (await top('.ask-thread'))).toBe(0);
});

test('keeps the line breaks of a copied answer, also in emails', async () => {
  const { page, field } = await openAsk({ meetingAsk: { ...ANSWER, answer: 'Two things:\n- the report\n- a date' } });
  await field.fill('What did Omar promise?');
  await field.press('Enter');
  const copied = await page.locator('.ask-answer').evaluate((answer) => {
    getSelection()?.selectAllChildren(answer);
    const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true });
    answer.dispatchEvent(event);
    return event.clipboardData?.getData('text/html');
  });
  expect(copied?.split(/<br.*?>/)).toEqual(['Two things:', '- the report', '- a date']);
});

test('asks a failed question again, and moves it to the end of the conversation', async () => {
  const { page, field } = await openAsk({ meetingAsk: ANSWER });
  await page.evaluate(() => {
    standIn.answers.meetingAsk = () => Promise.reject(new Error('The AI service did not respond in time. Try again.'));
  });
  await field.fill('First?');
  await field.press('Enter');
  await page.getByText('did not respond in time').waitFor();
  await page.evaluate((answer) => Object.assign(standIn.answers, { meetingAsk: answer }), ANSWER);
  await field.fill('Second?');
  await field.press('Enter');
  await page.getByText(SHOWN).waitFor();
  await page.locator('.ask-popover').getByRole('button', { name: 'Try again' }).click();
  await expect.poll(() => page.getByText(SHOWN).count()).toBe(2);
  expect(await page.locator('.ask-question').allInnerTexts()).toEqual(['Second?', 'First?']);
});

test('keeps an answer that comes after a click on the page has closed the panel', async () => {
  const { page, launcher, field, errors } = await openAsk({ meetingAsk: ANSWER });
  await page.evaluate((answer) => {
    const late = new Promise((answered) => Object.assign(window, { answer: () => answered(answer) }));
    standIn.answers.meetingAsk = () => late;
  }, ANSWER);
  await field.fill('What did Omar promise?');
  await field.press('Enter');
  await page.getByRole('heading', { name: 'Meetings' }).click();
  await expect.poll(() => field.count()).toBe(0);
  await page.evaluate('answer()');
  await launcher.click();
  await page.getByText(SHOWN).waitFor();
  await page.getByRole('button', { name: 'Close', exact: true }).click();
  await launcher.click();
  await field.waitFor();
  expect(await page.getByText(SHOWN).count()).toBe(0);
  expect(errors).toEqual([]);
});

test('shows no answer from one workspace in another', async () => {
  const { page, launcher, field } = await openAsk({ meetingAsk: ANSWER });
  await field.fill('What did Omar promise?');
  await field.press('Enter');
  await page.getByText(SHOWN).waitFor();
  await page.getByRole('button', { name: 'Switch workspace' }).click();
  await page.getByRole('menuitemradio', { checked: false }).first().click();
  await page.getByText('Workspace switched').waitFor();
  await launcher.click();
  await field.waitFor();
  expect(await page.getByText(SHOWN).count()).toBe(0);
});

test('says what to do when no AI is available', async () => {
  const { page, field } = await openAsk({ meetingAskStatus: { available: false, reason: 'no-ai' } });
  await page.getByText('Turn on the local summary model in Settings').waitFor();
  expect(await field.isDisabled()).toBe(true);
});
