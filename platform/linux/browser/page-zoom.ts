import { readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { writeStateFileSync } from '../../../core/state-file';
import type { BrowserPage } from './page-browser';

const SETTINGS = 'chrome://settings/appearance';
const OPENS_WITHIN_MS = 5_000;
const LOOK_AGAIN_MS = 50;

/**
 * Opens the browser's settings in this page, to set the zoom of all pages without reloading them. There is no command
 * for that. Fails if a policy forbids the settings.
 */
export async function openZoomSetting(page: BrowserPage) {
  async function evaluate(expression: string) {
    const values = { expression, awaitPromise: true, returnByValue: true };
    const { result } = await page.send<{ result: { value?: unknown } }>('Runtime.evaluate', values);
    return result.value;
  }
  // Hidden pages still report the zoom from when they were last visible. This new page reports the current one.
  const drawnFor = Number(await evaluate('devicePixelRatio'));
  await page.send('Page.navigate', { url: SETTINGS });
  const deadline = performance.now() + OPENS_WITHIN_MS;
  const isThere = () => evaluate(`typeof chrome.settingsPrivate?.setDefaultZoom === 'function'`).catch(() => false);
  while (!(await isThere())) {
    if (performance.now() > deadline) throw new Error('The browser keeps its settings closed.');
    await wait(LOOK_AGAIN_MS);
  }
  const setZoom = (zoom: number) =>
    evaluate(`new Promise((done) => chrome.settingsPrivate.setDefaultZoom(${zoom}, done))`);
  return { drawnFor, setZoom };
}

type Levels = Record<string, Record<string, { zoom_level: number }>>;

/**
 * Removes the general zoom from the browser's settings. The browser has saved it, but its next start has the right
 * scale anyway. The zooms that the user has chosen include it, so it is subtracted from them: the levels are
 * logarithms.
 */
export function forgetZoom(preferencesFile: string) {
  try {
    const preferences = JSON.parse(readFileSync(preferencesFile, 'utf8'));
    const { default_zoom_level: general = {}, per_host_zoom_levels: chosen = {} } = preferences.partition ?? {};
    if (!Object.values(general).some(Boolean)) return;
    for (const [storage, hosts] of Object.entries(chosen as Levels)) {
      for (const host of Object.values(hosts)) host.zoom_level -= general[storage] ?? 0;
    }
    preferences.partition.default_zoom_level = {};
    writeStateFileSync(preferencesFile, JSON.stringify(preferences));
  } catch {
    // The browser repairs a damaged file by itself.
  }
}
