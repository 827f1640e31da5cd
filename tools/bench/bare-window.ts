import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { findBrowser } from '../../platform/linux/browser/find-browser';

const STATIC_PAGE = `<!doctype html><title>Page</title><body style="font: 16px sans-serif">${'<p>A window with a static page.</p>'.repeat(30)}`;

/** Writes a page that contains only text, and returns its address. */
export function writeStaticPage(folder: string): string {
  const path = join(folder, 'page.html');
  writeFileSync(path, STATIC_PAGE);
  return pathToFileURL(path).href;
}

/** Opens the browser with a single window for `address`, without anything of Tavlo and with a separate profile. */
export function openBareWindow(
  address: string,
  profileFolder: string,
  { flags = [], environment = {} }: { flags?: string[]; environment?: Record<string, string> } = {},
) {
  const values = [
    `--app=${address}`,
    `--user-data-dir=${profileFolder}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--password-store=basic',
    '--autoplay-policy=no-user-gesture-required',
    '--window-position=50,20',
    '--window-size=1180,760',
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ...flags,
  ];
  const browser = spawn(findBrowser() ?? 'chromium', values, {
    env: { ...process.env, ...environment },
    stdio: 'ignore',
    detached: true,
  });
  return {
    pid: browser.pid ?? 0,
    async close() {
      if (browser.pid === undefined || browser.exitCode !== null) return;
      const gone = once(browser, 'exit');
      process.kill(-browser.pid, 'SIGTERM');
      const slow = setTimeout(() => process.kill(-(browser.pid ?? 0), 'SIGKILL'), 3_000);
      await gone;
      clearTimeout(slow);
    },
  };
}
