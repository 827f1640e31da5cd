import { mkdir } from 'node:fs/promises';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openBrowser } from '../../tests/browser';
import { serveInterface } from '../../tests/interface-site';

// Photographs for a person to look at, after every change of the looks.
const PHOTOS = 'build/photos';

let site: Awaited<ReturnType<typeof serveInterface>>;
let browser: Browser;
let page: Page;
let errors: string[] = [];

beforeAll(async () => {
  site = await serveInterface('kit-page', 'kit/kit-page.html');
  browser = await openBrowser(['--disable-gpu']);
  page = await browser.newPage();
  page.on('pageerror', (error) => errors.push(error.message));
  page.on('requestfailed', (request) => errors.push(`${request.url()} did not load`));
  await mkdir(PHOTOS, { recursive: true });
});

afterAll(async () => {
  await browser?.close();
  await site?.close();
});

async function openScene(scene: string, lang = 'en') {
  errors = [];
  await page.setViewportSize({ width: 1180, height: 760 });
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await page.goto(`${site.address}kit/kit-page.html?scene=${scene}&lang=${lang}`);
  await page.waitForSelector('#root > *', { timeout: 10_000 }).catch(() => errors.push('nothing was drawn'));
  await page.evaluate(() => document.fonts.ready);
}

/** What a user could not see or hear: empty drawings, controls without a name, text that runs out of the window. */
function flaws() {
  return page.evaluate(() => {
    const flaws: string[] = [];
    const tell = (flaw: string, element: Element) => flaws.push(`${flaw}: ${element.outerHTML.slice(0, 120)}`);
    for (const path of document.querySelectorAll<SVGPathElement>('svg.icon path')) {
      const { width, height } = path.getBBox();
      if (!width || !height) tell('empty icon', path.parentElement as Element);
    }
    for (const image of document.images) if (!image.naturalWidth) tell('empty picture', image);
    for (const control of document.querySelectorAll('button, input, select, textarea, progress, [role=dialog]')) {
      const labels = [...((control as HTMLInputElement).labels ?? [])].map((label) => label.textContent);
      const own = control.matches('select, [role=dialog]') ? '' : control.textContent;
      const names = [control.ariaLabel, control.getAttribute('aria-labelledby'), own, ...labels];
      if (!names.some((name) => name?.trim())) tell('control without a name', control);
    }
    if (document.documentElement.scrollWidth > innerWidth) tell('wider than the window', document.documentElement);
    return flaws;
  });
}

/** The kit itself, and layouts that wait for their screens. */
const SCENES = 'controls recorder list agenda meeting onboarding tour share confirm ask';

test.each(SCENES.split(' '))('%s is whole in light, dark, small and right to left', async (scene) => {
  const photograph = async (look: string) => {
    expect([...errors, ...(await flaws())], look).toEqual([]);
    const fullPage = scene === 'controls' || scene === 'recorder';
    await page.screenshot({ path: `${PHOTOS}/${scene}-${look}.png`, fullPage });
  };
  await openScene(scene, 'ar');
  await page.waitForTimeout(300); // the entrance has ended
  await photograph('right-to-left');
  await openScene(scene);
  await page.waitForTimeout(300);
  await photograph('light');
  await page.evaluate(() => document.documentElement.classList.add('theme-dark'));
  await page.waitForTimeout(300);
  await photograph('dark');
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.setViewportSize({ width: 960, height: 640 });
  await photograph('smallest');
});

test('a dialog closes by a click beside it, not by one inside or by selecting text across its edge', async () => {
  await openScene('confirm');
  const box = await page.locator('.modal').boundingBox();
  if (!box) throw new Error('There is no dialog.');
  const dialogs = () => page.locator('.modal').count();
  await page.mouse.click(box.x + 20, box.y + 20);
  expect(await dialogs()).toBe(1);
  await page.mouse.move(box.x + 40, box.y + 80);
  await page.mouse.down();
  await page.mouse.move(box.x - 40, box.y + 80);
  await page.mouse.up();
  expect(await dialogs()).toBe(1);
  await page.mouse.click(box.x - 40, box.y + 80);
  expect(await dialogs()).toBe(0);
});

test('the newest toast replaces the others, shows plain text and, without a duration, waits for a click', async () => {
  await openScene('controls');
  await page.getByRole('button', { name: 'Short toast' }).click();
  await page.getByRole('button', { name: 'Lasting toast' }).click();
  const toast = page.locator('.snack');
  expect(await toast.allTextContents()).toEqual(['Stays until clicked, <b>markup</b> and all']);
  expect(await toast.getAttribute('role')).toBe('alert');
  await page.waitForTimeout(3800); // the first one's time has passed as well
  expect(await toast.count()).toBe(1);
  await toast.click();
  await page.waitForTimeout(400);
  expect(await toast.count()).toBe(0);
});

test('every script is drawn in the font meant for it', async () => {
  await openScene('controls');
  await page.evaluate(() => {
    const samples = { polish: 'Zażółć', turkish: 'İğneş', cyrillic: 'Съешь', arabic: 'تسجيل', chinese: '录制屏幕' };
    for (const [id, text] of Object.entries(samples))
      document.body.append(Object.assign(document.createElement('p'), { id, textContent: text }));
  });
  await page.waitForTimeout(200);
  await page.evaluate(() => document.fonts.ready);
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('DOM.enable');
  await devtools.send('CSS.enable');
  const { root } = await devtools.send('DOM.getDocument');
  const fontsOf = async (id: string) => {
    const { nodeId } = await devtools.send('DOM.querySelector', { nodeId: root.nodeId, selector: `#${id}` });
    const { fonts } = await devtools.send('CSS.getPlatformFontsForNode', { nodeId });
    return fonts.map(({ familyName }) => familyName).join();
  };
  for (const id of ['polish', 'turkish', 'cyrillic']) expect(await fontsOf(id), id).toMatch(/^Inter[^,]*$/);
  expect(await fontsOf('arabic')).toMatch(/^Noto Sans Arabic[^,]*$/);
  expect(await fontsOf('chinese')).toMatch(/^[^,]*(CJK|SC|YaHei|PingFang)[^,]*$/);
});
