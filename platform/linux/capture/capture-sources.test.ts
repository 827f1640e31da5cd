import { execFileSync, spawn } from 'node:child_process';
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/desktop';
import { openTestDisplay } from '../../../tests/display';
import { createDisplays } from '../x11/displays';
import { createXLink } from '../x11/x-link';
import { createCaptureSources } from './capture-sources';

test('takes a picture of a screen with the right colours, whichever program has drawn them', async () => {
  const display = await openTestDisplay({ size: '320x200', windowManager: false });
  const displays = await createDisplays(createXLink());
  execFileSync('xsetroot', ['-solid', '#e0c0a0']);
  const { sources } = createCaptureSources(createXLink(), displays);
  const [screen] = await sources({ kinds: ['screen'], thumbnailSize: { width: 160, height: 100 } });
  expect([...((await screen?.thumbnail?.pixels()) ?? []).slice(0, 4)]).toEqual([0xe0, 0xc0, 0xa0, 0xff]);
  displays.close();
  display.close();
});

test('lists a minimised window only on request, because only its title is available', async () => {
  const display = await openTestDisplay();
  const displays = await createDisplays(createXLink());
  const { sources } = createCaptureSources(createXLink(), displays);
  const call = spawn('zenity', ['--info', '--title', 'Zoom Meeting', '--text', 'x'], { stdio: 'ignore' });
  const titles = async (unseen?: boolean) => (await sources({ kinds: ['window'], unseen })).map(({ title }) => title);
  const options = { timeout: 20_000, interval: 100 };
  try {
    await vi.waitFor(async () => expect(await titles()).toContain('Zoom Meeting'), options);
    execFileSync('xdotool', ['search', '--onlyvisible', '--name', 'Zoom Meeting', 'windowminimize']);
    await vi.waitFor(async () => expect(await titles()).not.toContain('Zoom Meeting'), options);
    expect(await titles(true)).toContain('Zoom Meeting');
  } finally {
    call.kill();
    displays.close();
    display.close();
  }
});

test('assigns a window to the screen that shows most of it', async () => {
  const display = await openTestDisplay({ size: '1280x800' });
  execFileSync('xrandr', ['--setmonitor', '*Left', '640/170x800/211+0+0', 'screen']);
  execFileSync('xrandr', ['--setmonitor', 'Right', '640/170x800/211+640+0', 'none']);
  const displays = await createDisplays(createXLink());
  const paper = spawn('xmessage', ['-geometry', '300x200+560+300', 'Notes']);
  const { sources } = createCaptureSources(createXLink(), displays);
  const placeOf = async () =>
    (await sources({ kinds: ['window'] })).find(({ title }) => title === 'xmessage')?.displayId;
  await eventually(placeOf);
  const right = displays.all().find(({ name }) => name === 'Right');
  expect(await placeOf()).toBe(right?.id);
  paper.kill();
  displays.close();
  display.close();
});
