import { readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { writeStateFileSync } from '../../../core/state-file';
import type { BrowserPage } from './page-browser';

const SETTINGS = 'chrome://settings/appearance';
const OPENS_WITHIN_MS = 5_000;
const LOOK_AGAIN_MS = 50;

/**
 * The zoom of all pages, which go on as they are meanwhile. No command of the browser sets it, only its page of settings,
 * which this page becomes. Fails where a policy forbids that.
 */
export async function openZoomSetting(page: BrowserPage) {
  async function evaluate(expression: string) {
    const values = { expression, awaitPromise: true, returnByValue: true };
    const { result } = await page.send<{ result: { value?: unknown } }>('Runtime.evaluate', values);
    return result.value;
  }
  // Pages that are out of sight still tell the zoom of when they were seen last. This one is new.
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
 * The browser keeps it for its next start, which has the right scale by itself. What the user has chosen meanwhile came on
 * top of it. Levels are logarithms.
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
    // A damaged file is for the browser to mend.
  }
}
