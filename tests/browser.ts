import { type Browser, chromium } from 'playwright-core';
import { findBrowser } from '../platform/linux/browser/find-browser';

const SWITCHED_OFF = [
  // Two pages of suggestions for the address bar of each window, and a process for the next one: they take longer to
  // start than a page of ours.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'SpareRendererForSitePerProcess',
  // What Playwright switches off for the sake of its pages. Only the last list counts.
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'PaintHolding',
  'ThirdPartyStoragePartitioning',
  'AvoidCorsURLLoaderRestartOnRedirect',
];

/** The browser that the program itself would use, without a window. */
export function openBrowser(args: string[] = []): Promise<Browser> {
  // Its sandbox refuses to run for root, as in containers.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const features = `--disable-features=${SWITCHED_OFF}`;
  return chromium.launch({ executablePath: findBrowser() ?? undefined, args: [...args, features, ...asRoot] });
}
