import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import type { Browser } from 'playwright-core';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openBrowser } from '../tests/browser';
import { detectLocale, normalizeLocale } from './locale';

test.each([
  ['en_GB', 'en'],
  [' FR-ca ', 'fr'],
  ['ZH-TW', 'zh'],
  ['zh_Hant', 'zh'],
  ['pt-BR', undefined],
  ['', undefined],
  [null, undefined],
])('maps the language tag %j to %s', (tag, code) => {
  expect(normalizeLocale(tag)).toBe(code);
});

test.each([
  ['de-AT', 'de'],
  ['pt', 'pl'],
  [new Error('Access is denied'), 'pl'],
])('given %s in storage, starts a Polish system in %s', (stored, code) => {
  const getItem = () => {
    if (stored instanceof Error) throw stored;
    return stored;
  };
  vi.stubGlobal('localStorage', { getItem });
  vi.stubGlobal('navigator', { languages: ['csb-PL', 'pl-PL'] });
  expect(detectLocale()).toBe(code);
  vi.unstubAllGlobals();
});

const PICKER = `
  import { createRoot } from 'react-dom/client';
  import { LanguageSelect, LocaleProvider } from '${__dirname}/locale';
  createRoot(document.body).render(<LocaleProvider><LanguageSelect /></LocaleProvider>);
`;

const files = new Map<string, string>();
let browser: Browser;

beforeAll(async () => {
  const built = await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, minify: false, rolldownOptions: { input: 'picker.tsx' } },
    plugins: [
      {
        name: 'picker-page',
        resolveId: (id) => (id === 'picker.tsx' ? join(__dirname, id) : undefined),
        load: (id) => (id === join(__dirname, 'picker.tsx') ? PICKER : undefined),
      },
      react(),
    ],
  });
  for (const file of [built].flat().flatMap((result) => ('output' in result ? result.output : []))) {
    if (file.type !== 'chunk') continue;
    files.set(`/${file.fileName}`, file.code);
    if (file.isEntry) files.set('/', `<!doctype html><body><script type="module" src="/${file.fileName}"></script>`);
  }
  browser = await openBrowser();
});

afterAll(() => browser?.close());

type StoredState = Awaited<ReturnType<Awaited<ReturnType<Browser['newContext']>>['storageState']>>;

async function openPicker(systemLanguage: string, storageState?: StoredState) {
  const context = await browser.newContext({ locale: systemLanguage, storageState });
  await context.route('http://tavlo.localhost/**', (route) => {
    const path = new URL(route.request().url()).pathname;
    return route.fulfill({ contentType: path === '/' ? 'text/html' : 'text/javascript', body: files.get(path) });
  });
  const page = await context.newPage();
  await page.goto('http://tavlo.localhost/');
  const picker = page.locator('select');
  await picker.waitFor();
  return {
    context,
    choose: (code: string) => picker.selectOption(code),
    shown: async () => ({
      label: await picker.getAttribute('aria-label'),
      ...(await page.evaluate(() => ({ lang: document.documentElement.lang, dir: document.documentElement.dir }))),
    }),
  };
}

test('starts in the language of the system, keeps it, and then keeps what the user chooses', async () => {
  const first = await openPicker('fr-CA');
  expect(await first.shown()).toEqual({ label: 'Langue', lang: 'fr', dir: 'ltr' });

  const afterSystemChange = await openPicker('it-IT', await first.context.storageState());
  expect(await afterSystemChange.shown()).toMatchObject({ lang: 'fr' });

  await afterSystemChange.choose('ar');
  await expect.poll(afterSystemChange.shown).toMatchObject({ lang: 'ar', dir: 'rtl' });
  await afterSystemChange.choose('zh');
  await expect.poll(afterSystemChange.shown).toMatchObject({ lang: 'zh-Hans', dir: 'ltr' });

  const next = await openPicker('fr-CA', await afterSystemChange.context.storageState());
  expect(await next.shown()).toMatchObject({ lang: 'zh-Hans' });
});
