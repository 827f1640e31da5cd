import { type Browser, chromium } from 'playwright-core';
import { findBrowser } from '../platform/linux/browser/find-browser';

const SWITCHED_OFF = [
  // Each window would load two pages of suggestions for its address bar, and a spare process would start for the next
  // page. That takes longer than loading one of our pages.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'SpareRendererForSitePerProcess',
  // Playwright disables these itself, but the browser only uses the last `--disable-features`.
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'PaintHolding',
  'ThirdPartyStoragePartitioning',
  'AvoidCorsURLLoaderRestartOnRedirect',
];

/** Starts the browser that the program itself would use, without a window. */
export function openBrowser(args: string[] = []): Promise<Browser> {
  // The browser's sandbox refuses to run as root, as in containers.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const features = `--disable-features=${SWITCHED_OFF}`;
  return chromium.launch({ executablePath: findBrowser() ?? undefined, args: [...args, features, ...asRoot] });
}
