import { type Browser, chromium } from 'playwright-core';
import { findBrowser } from '../platform/linux/browser/find-browser';

/** The browser that the program itself would use, without a window. */
export function openBrowser(args: string[] = []): Promise<Browser> {
  // Its sandbox refuses to run for root, as in containers.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  return chromium.launch({ executablePath: findBrowser() ?? undefined, args: [...args, ...asRoot] });
}
