import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { RecordingView } from '../library/recording-view';
import { openComputers } from './computers';
import { coloursAt } from './media';
import { startTestPlatform } from './platform';
import { openWaylandDesktop, type WaylandDesktop } from './wayland-desktop';

const ON_THE_LINE = [500, 250] as const;
/** Matches the blue of a line, mixed with any amount of the colour around it. */
const BLUE = /f$/;
/** The kernel's number of the key that closes ffplay. */
const Q = 16;
const ANN = { email: 'ann@tavlo.test', password: 'correct horse' };

let computers: Awaited<ReturnType<typeof openComputers>>;
let desktop: WaylandDesktop;

beforeAll(async () => {
  computers = await openComputers();
  desktop = await openWaylandDesktop();
});
afterAll(async () => {
  await computers?.close();
  await desktop?.close();
});

test('tells a transparent page where the pointer is, and restores its full size after it was hidden', async () => {
  for (const [name, value] of Object.entries(desktop.environment)) vi.stubEnv(name, value);
  const { platform, stop } = await startTestPlatform({
    html: '<!doctype html><body><div style="position: fixed; width: 50px; height: 60px; background: red">',
  });
  const xdotool = (...steps: string[]) => execFileSync('xdotool', steps, { encoding: 'utf8' });
  try {
    const size = { width: 500, height: 400 };
    const look = { frameless: true, transparent: true, listed: false, visible: true } as const;
    const overlay = platform.windows.open({ page: '/', title: 'Tavlo', size, ...look, floating: 'screen-saver' });
    overlay.setClickThrough(true);
    await overlay.evaluate('1');
    const [id = ''] = xdotool('search', '--sync', '--classname', '^tavlo$').split('\n');
    await vi.waitFor(() => expect(xdotool('getwindowgeometry', id)).toContain('50x60'), 10_000);
    await desktop.pointTo(400, 210);
    await vi.waitFor(async () => expect(await overlay.evaluate(`!!document.querySelector('div:hover')`)).toBe(true));
    const page = xdotool('search', '--onlyvisible', '--classname', '^tavlo.localhost_').trim();
    xdotool('windowsize', page, '90', '90', 'windowunmap', page);
    await vi.waitFor(() => expect(xdotool('getwindowgeometry', page)).toContain('500x400'), 10_000);
    expect(xdotool('search', '--onlyvisible', '--classname', '^tavlo.localhost_').trim()).toBe(page);
  } finally {
    stop();
    vi.unstubAllEnvs();
  }
});

test('on Wayland, asks an ordinary user for a screen, then records Wayland programs and what is drawn over them', async () => {
  const scene = ['-v', 'quiet', '-fs', '-exitonmousedown', '-f', 'lavfi', 'color=red:size=1280x800'];
  const play = () => desktop.start('env', ['SDL_VIDEODRIVER=wayland', 'ffplay', ...scene]);
  const player = play();
  await computers.services.addPerson(ANN);
  const pc = await computers.add('pc', {}, desktop);
  pc.start();
  await pc.until(() => pc.evaluate('!!window.murri'), 60_000);
  await pc.evaluate(`murri.accountSignIn('${ANN.email}', '${ANN.password}')`);
  const recordings = () => pc.evaluate<RecordingView[]>('murri.listRecordings()');
  const asked = () => pc.until(async () => desktop.isAsking(), 60_000);

  await pc.askForRecording();
  await asked();
  // The browser created a scope with its own name when it started. Since then, Tavlo has moved it to one of ours.
  const [itsOwn = '', ours] = desktop.scopes.slice(-2);
  expect(ours).toBe(itsOwn.replace(/^app-[^-]+/, 'app-localhost.tavlo.Tavlo'));
  // The countdown waits for the user's answer. Its window is cleared before the question appears, and its page follows
  // a moment later.
  await pc.until(() => pc.evaluate('document.body.innerText === ""', 'overlay'));
  desktop.share();
  await pc.recordingBegins();
  await pc.click('Expand', 'overlay');
  await pc.takePen(() => desktop.pointTo(300, 200));
  await desktop.press(true);
  for (let step = 0; step < 10; step += 1) await desktop.slide(40, 10);
  await desktop.press(false);
  const staging = join(pc.home, 'data', 'staging');
  const [staged = ''] = readdirSync(staging, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('.webm'),
  );
  const isInFilm = async () => coloursAt(join(staging, staged), ON_THE_LINE).some((colour) => BLUE.test(colour));
  await pc.until(isInFilm, 30_000);
  await pc.evaluate(`murri.sendRecorderControl('draw', { on: false })`, 'overlay');
  await pc.until(() => pc.evaluate('!document.querySelector(".takes-pen")', 'overlay'));
  // Shortly after the page has put its pen away, keys reach other programs again, and so do clicks beside the bar.
  await pc.until(async () => {
    await desktop.key(Q, true);
    await desktop.key(Q, false);
    return player.exitCode !== null;
  });
  const next = play();
  await pc.until(async () => {
    await desktop.pointTo(640, 600);
    await desktop.press(true);
    await desktop.press(false);
    return next.exitCode !== null;
  });
  await desktop.stopSharing();
  // The film is in the library slightly before its row, and has a different id until then.
  await pc.until(() => pc.evaluate('murri.getRecorderConfig().then((config) => !config)'));
  const [{ id = '', duration_ms = 0 } = {}] = await recordings();
  expect(duration_ms).toBeGreaterThan(1_000);
  const colours = coloursAt(await pc.copyOf(id, 'video'), ON_THE_LINE);
  expect(colours[0]).toBe('f00');
  // On Wayland, a drawing can't stay on the screen without taking the mouse. So it leaves the screen, and with it the
  // recording.
  expect(colours).toContainEqual(expect.stringMatching(BLUE));
  expect(colours.at(-1)).not.toMatch(BLUE);

  await pc.askForRecording();
  await pc.until(async () => !(await pc.isVisible()));
  await asked();
  await pc.shows('Your desktop asks which screen to share');
  desktop.cancel();
  await pc.until(() => pc.isVisible());
  expect(await recordings()).toHaveLength(1);
});
