import { extname } from 'node:path';
import react from '@vitejs/plugin-react';
import type { Browser, Page } from 'playwright-core';
import { build } from 'vite';
import { onTestFinished, vi } from 'vitest';
import { openBrowser } from './browser';

const ADDRESS = 'http://tavlo.localhost';
const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.webm': 'video/webm',
  '.woff2': 'font/woff2',
};

type Look = {
  theme?: 'light' | 'dark';
  lang?: string;
  width?: number;
  height?: number;
  /** Whether the account is new on this computer, so that the introduction is shown. */
  firstSteps?: boolean;
  /** More query parameters for the page's address. */
  query?: string;
  /** Called before the page loads. */
  prepare?: (page: Page) => Promise<void>;
};

/** The stand-in for the main process on the page. `ui/preview/stand-in-bridge.ts` describes what it can do. */
export type StandIn = {
  answers: Record<string, unknown>;
  requests: [name: string, ...values: unknown[]][];
  push: (name: string, ...values: unknown[]) => void;
};

const PAGE = 'preview/page.html';

async function buildPage() {
  // With Vitest's own value, this would use the slow development build of React.
  vi.stubEnv('NODE_ENV', 'production');
  const built = await build({
    configFile: false,
    root: 'ui',
    logLevel: 'error',
    plugins: [react()],
    build: { write: false, minify: false, rolldownOptions: { input: `ui/${PAGE}` } },
  });
  vi.unstubAllEnvs();
  const outputs = [built].flat().flatMap((result) => ('output' in result ? result.output : []));
  return new Map(outputs.map((file) => [`/${file.fileName}`, file.type === 'chunk' ? file.code : file.source]));
}

/** Opens the real main window in a real browser, with a stand-in for the program behind it. */
export async function openMainWindowPages(browserArgs: string[] = []) {
  const files = await buildPage();
  const browser: Browser = await openBrowser(browserArgs);

  return {
    async open(answers: Record<string, unknown> = {}, look: Look = {}) {
      const { theme = 'light', lang = 'en', width = 1180, height = 760, firstSteps = false, query: more = '' } = look;
      const context = await browser.newContext({ viewport: { width, height } });
      // Animations on this page would slow down the pages of the next tests.
      onTestFinished(() => context.close());
      await context.route(`${ADDRESS}/**`, (route) => {
        const path = new URL(route.request().url()).pathname;
        const file = files.get(path);
        if (file === undefined) return route.fulfill({ status: 404 });
        return route.fulfill({
          contentType: TYPES[extname(path)],
          body: typeof file === 'string' ? file : Buffer.from(file),
        });
      });
      const page = await context.newPage();
      const errors: string[] = [];
      page.on('pageerror', ({ message }) => errors.push(message));
      await page.addInitScript((given) => Object.assign(window, { answers: given }), answers);
      await look.prepare?.(page);
      const query = `theme=${theme}&lang=${lang}${firstSteps ? '&first-steps' : ''}&${more}`;
      await page.goto(`${ADDRESS}/${PAGE}?${query}`);
      await page.waitForSelector('#root > *');
      return { page, errors, ...remoteOf(page) };
    },
    close: () => browser.close(),
  };
}

function remoteOf(page: Page) {
  return {
    /**
     * Sends an event to the page like the main process would, and waits until the page has rendered it. Without
     * waiting, a capture that begins and ends at once would never appear, because the page only renders the last of
     * several events.
     */
    push: (name: string, ...values: unknown[]) =>
      page.evaluate(
        async ([event, news]) => {
          (window as unknown as { standIn: StandIn }).standIn.push(event, ...news);
          await new Promise((shown) => requestIdleCallback(shown, { timeout: 1000 }));
        },
        [name, values] as const,
      ),
    /** Returns the arguments of each request that the page has made with this name. */
    requests: (name: string) =>
      page.evaluate(
        (wanted) =>
          (window as unknown as { standIn: StandIn }).standIn.requests
            .filter(([asked]) => asked === wanted)
            .map(([, ...values]) => values),
        name,
      ),
  };
}
