import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { findBrowser } from '../../platform/linux/browser/find-browser';

/** The browser with one window and nothing of ours: on `address`, with a profile of its own. */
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
