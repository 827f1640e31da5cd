import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createAppState } from '../../app/app-state';
import { createBridge } from '../../app/bridge';
import { createGlobalHotkeys, type GlobalHotkeys } from '../../app/global-hotkeys';
import { defaultStored } from '../../core/hotkeys';
import type { Settings } from '../../core/settings-values';
import type { PlatformWindow } from '../../platform';
import { startCaptures } from '../../tests/captures';
import { openTestDisplay, type TestDisplay } from '../../tests/display';
import { startTestPlatform } from '../../tests/platform';
import { createRecorderHub, type RecorderHub } from './recorder-hub';
import type { RecorderOptions } from './recorder-messages';

const CONSOLE = 'document.querySelector(".console-line")';
const state = createAppState();
const bridge = createBridge();
const run = promisify(execFile);
const pointer = (...steps: (string | number)[]) => run('xdotool', steps.map(String));

let display: TestDisplay;
let app: Awaited<ReturnType<typeof startTestPlatform>>;
let hub: RecorderHub;
let hotkeys: GlobalHotkeys;
let captures: Awaited<ReturnType<typeof startCaptures>>;
let desk: PlatformWindow;
let screen: RecorderOptions;

beforeAll(async () => {
  display = await openTestDisplay();
  app = await startTestPlatform({ traffic: bridge.traffic });
  // Vitest's own value would give the slow development build of React.
  vi.stubEnv('NODE_ENV', 'production');
  await build({
    configFile: join(__dirname, '..', '..', 'vite.config.mts'),
    logLevel: 'error',
    build: { outDir: join(app.userDataFolder, 'dist'), emptyOutDir: false },
  });
  vi.unstubAllEnvs();

  const { platform } = app;
  const refresh = () => {};
  hub = createRecorderHub({
    platform,
    state,
    bridge,
    packaged: false,
    settings: () => ({ quality: 'balanced' }) as Settings,
    iconPath: () => '',
    hotkeys: () => hotkeys,
    showMainWindow: refresh,
    syncMainRecorderUi: refresh,
    updateTrayMenu: refresh,
    requireUnlocked: refresh,
    cancelUnstartedCapture: () => captures.captures.cancelUnstartedCapture(),
    recorderClosed: (how) => captures.captures.recorderClosed(how),
    findLiveSession: () => captures.captures.findLiveSession(),
    persistLiveTiming: (report) => captures.captures.persistLiveTiming(report),
  });
  hotkeys = createGlobalHotkeys({
    platform: 'linux',
    shortcuts: platform.shortcuts,
    notifications: { show: () => ({ close: refresh }) },
    state,
    bridge,
    storedHotkeys: () => defaultStored,
    recorder: hub.controls,
    showMainWindow: refresh,
  });
  const library = join(app.userDataFolder, 'library');
  mkdirSync(library);
  captures = await startCaptures({ folder: app.userDataFolder, library }, { ...hub, state });
  bridge.handle(hub.requests);
  bridge.listen(hub.listeners);
  bridge.handle(captures.captures.requests);
  bridge.listen(captures.captures.listeners);
  bridge.handle({ getSettings: () => ({}) as never });
  platform.windows.onPermission(async () => true);

  desk = platform.windows.open({
    page: '/?view=nothing',
    title: 'Desk',
    position: { x: 0, y: 0 },
    size: { width: 1280, height: 800 },
    frameless: true,
    background: '#ffffff',
    visible: true,
  });
  await desk.loaded();
  await desk.evaluate(`document.documentElement.innerHTML = '<body style="background: #ffffff">'`);
  await desk.evaluate('clicks = 0; addEventListener("click", () => { clicks += 1 })');
  const { sources } = await hub.getSources();
  screen = { sourceId: sources.find(({ kind }) => kind === 'screen')?.id ?? '' };
}, 90_000);

afterAll(async () => {
  await captures?.catalogue.close();
  try {
    app?.stop();
  } finally {
    display?.close();
  }
});

/** A busy machine takes its time for windows and pages. */
const soon = (check: () => unknown) => vi.waitFor(check, { timeout: 20_000, interval: 50 });
const until = (ask: () => unknown) => soon(async () => expect(await ask()).toBeTruthy());
const inOverlay = <Value>(expression: string) => state.overlayWindow?.evaluate<Value>(expression);
const press = (label: string) => inOverlay(`document.querySelector('[aria-label="${label}"]').click()`);

/** Whatever lies over the desk must let the mouse through there. */
async function clickReachesDesk(x: number, y: number) {
  await desk.evaluate('clicks = 0');
  await until(async () => {
    await pointer('mousemove', x, y, 'sleep', 0.1, 'click', 1, 'sleep', 0.2);
    return desk.evaluate('clicks > 0');
  });
}

test('a take from its countdown over a drawing to the library', async () => {
  await hub.openRecorder(screen);
  await expect(hub.openRecorder(screen)).rejects.toMatchObject({ code: 'RECORDER_BUSY' });
  await until(() => inOverlay('document.querySelector(".countdown")?.innerText.trim() === "2"'));
  await clickReachesDesk(640, 400);

  await until(() => inOverlay(`!!${CONSOLE}`));
  const bar = { x: 280, y: 710, width: 440, height: 72 };
  await soon(() => expect(state.overlayWindow?.bounds()).toEqual(bar));

  await press('Hide bar');
  await soon(async () => expect(await display.colourAt(500, 720)).toBe('#ffffff'));
  hub.setRecordingBarVisible(true);
  await soon(async () => expect(await display.colourAt(500, 720)).not.toBe('#ffffff'));

  await press('Expand');
  await until(() => inOverlay('!!document.querySelector("[aria-label=Draw]")'));
  await press('Draw');
  await soon(() => expect(state.overlayWindow?.bounds()).toEqual({ x: 0, y: 0, width: 1280, height: 800 }));
  await until(() => inOverlay('!!document.querySelector(".drawing-surface")'));
  const line = [300, 500, 700].flatMap((x) => ['mousemove', x, 200, 'sleep', 0.1]);
  await pointer('mousemove', 200, 200, 'sleep', 0.2, 'mousedown', 1, ...line, 'mouseup', 1);
  await soon(async () => expect(await display.colourAt(600, 200)).toBe('#2f7bff'));
  expect(await display.colourAt(600, 220)).toBe('#ffffff');

  await pointer('key', 'Escape');
  await until(() => !state.drawModeOn);
  await clickReachesDesk(600, 300);

  await press('Stop recording');
  await until(() => !hub.recorderIsUp());
  const [take] = await captures.recordings.listRecordings();
  expect(take).toMatchObject({ title: 'Recording', width: 1280, height: 800 });
  expect(existsSync(take?.video_path ?? '')).toBe(true);
  expect(take?.duration_ms).toBeGreaterThan(1_000);
}, 60_000);

test('a cancel during the opening closes everything, and the next recorder opens', async () => {
  const opening = hub.openRecorder(screen);
  hotkeys.requestQuickCapture();
  await opening;
  await until(() => !hub.recorderIsUp());

  await hub.openRecorder(screen);
  await until(() => state.recorderPhase === 'countdown');
  await pointer('key', 'Escape');
  await until(() => !hub.recorderIsUp());
  expect(app.platform.windows.all()).toEqual([desk]);
}, 60_000);

test('a window that is closed during the countdown is named, and the recorder can be closed', async () => {
  const paper = app.platform.windows.open({
    page: '/?view=nothing',
    title: 'Paper',
    size: { width: 300, height: 200 },
    visible: true,
  });
  const paperSource = async () => (await hub.getSources()).sources.find(({ name }) => name === 'Paper');
  await until(paperSource);
  await hub.openRecorder({ sourceId: (await paperSource())?.id ?? '' });
  paper.destroy();
  await until(() => inOverlay('document.body.innerText.includes(\'"Paper" is no longer open.\')'));
  await inOverlay('[...document.querySelectorAll("button")].at(-1).click()');
  await until(() => !hub.recorderIsUp());
}, 60_000);

test('a recorder that dies leaves the program ready and its take on the disk', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await hub.openRecorder(screen);
  await until(() => state.recorderPhase === 'recording');
  const { staging = '' } = captures.captures.findLiveSession()?.session ?? {};
  await until(() => statSync(staging).size > 0);
  captures.told.length = 0;
  const { stdout } = await run('pgrep', ['-f', `type=renderer.*${app.userDataFolder}`]);
  for (const id of stdout.trim().split('\n')) await run('kill', ['-9', id]).catch(() => {});
  await until(() => !hub.recorderIsUp());
  const notice = 'Recording was interrupted. It is still on disk and will be recovered on the next launch.';
  await soon(() => expect(captures.told).toContainEqual(['notification', notice]));
  rmSync(dirname(staging), { recursive: true });
}, 60_000);
