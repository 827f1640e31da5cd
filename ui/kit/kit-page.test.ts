import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import react from '@vitejs/plugin-react';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build, type InlineConfig, type PreviewServer, preview } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';

// Photographs for a person to look at, after every change of the looks.
const PHOTOS = 'build/photos';

const browserPath = (process.env.PATH ?? '')
  .split(delimiter)
  .flatMap((folder) => ['chromium', 'google-chrome', 'chromium-browser'].map((name) => join(folder, name)))
  .find((path) => existsSync(path));

let server: PreviewServer;
let browser: Browser;
let page: Page;
let errors: string[] = [];

beforeAll(async () => {
  const site = {
    configFile: false,
    root: 'ui',
    logLevel: 'error' as const,
    plugins: [react()],
    build: { outDir: '../build/kit-page', emptyOutDir: true, rolldownOptions: { input: 'ui/kit/kit-page.html' } },
    // Vitest's own value would bring in the slow development build of React.
    define: { 'process.env.NODE_ENV': '"production"' },
  } satisfies InlineConfig;
  await build(site);
  server = await preview({ ...site, preview: { host: '127.0.0.1', port: 0 } });
  // The browser's sandbox refuses to run for root, as in containers.
  const args = ['--disable-gpu', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])];
  browser = await chromium.launch({ executablePath: browserPath, args });
  page = await browser.newPage();
  page.on('pageerror', (error) => errors.push(error.message));
  page.on('requestfailed', (request) => errors.push(`${request.url()} did not load`));
  await mkdir(PHOTOS, { recursive: true });
});

afterAll(async () => {
  await browser?.close();
  await server?.close();
});

type Look = { theme?: string; lang?: string; width?: number; height?: number; still?: boolean };

async function openScene(scene: string, look: Look = {}) {
  const { theme = 'light', lang = 'en', width = 1180, height = 760, still = false } = look;
  errors = [];
  await page.setViewportSize({ width, height });
  await page.emulateMedia({ reducedMotion: still ? 'reduce' : 'no-preference' });
  await page.goto(`${server.resolvedUrls?.local[0]}kit/kit-page.html?scene=${scene}&theme=${theme}&lang=${lang}`);
  await page.waitForSelector('#root > *');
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

const SCENES =
  'controls library list editor agenda meeting settings sign-in onboarding tour setup share confirm ask recorder';

test.each(SCENES.split(' '))('%s is whole in light, dark and right to left', async (scene) => {
  const looks: [string, Look][] = [
    ['light', {}],
    ['dark', { theme: 'dark' }],
    ['right-to-left', { lang: 'ar' }],
    ['smallest', { width: 960, height: 640, still: true }],
  ];
  for (const [name, look] of looks) {
    await openScene(scene, look);
    expect([...errors, ...(await flaws())], name).toEqual([]);
    await page.waitForTimeout(250); // the entrance has ended
    await page.screenshot({ path: `${PHOTOS}/${scene}-${name}.png`, fullPage: /controls|recorder/.test(scene) });
  }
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
