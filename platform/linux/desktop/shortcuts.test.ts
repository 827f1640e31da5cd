import { afterAll, beforeAll, expect, test } from 'vitest';
import { eventually, startDisplay } from '../../../tests/desktop';
import { createXLink, type XLink } from '../x11/x-link';
import { createShortcuts, readChord } from './shortcuts';

let desktop: Awaited<ReturnType<typeof startDisplay>>;
let links: XLink[];
/**
 * Shared by the tests of all keyboard layouts. It releases keys asynchronously, which could take a key away from
 * another instance on the same connection.
 */
let lasting: ReturnType<typeof createShortcuts>;
beforeAll(async () => {
  desktop = await startDisplay();
  links = [createXLink(desktop.display), createXLink(desktop.display)];
  lasting = createShortcuts(links[0] as XLink);
});
afterAll(async () => {
  lasting.close();
  for (const link of links) link.close();
  await desktop.stop();
});

test('runs a shortcut once for each press, in any state of the lock keys', async () => {
  const shortcuts = createShortcuts(links[0] as XLink);
  const fired: string[] = [];
  const chords = {
    'Control+Shift+H': 'ctrl+shift+h',
    // By its place, because xdotool doesn't find F9 in the keyboard maps of newer systems.
    'CommandOrControl+F9': 'ctrl+75',
    'Alt+Plus': 'alt+KP_Add',
    'Super+]': 'super+bracketright',
    Escape: 'Escape',
  };
  for (const chord of Object.keys(chords)) {
    expect(await shortcuts.register(chord, () => fired.push(chord)), chord).toBe(true);
  }
  const locks = [[], ['Num_Lock'], ['Caps_Lock'], ['Num_Lock']];
  for (const lock of locks) {
    fired.length = 0;
    if (lock.length) await desktop.run('xdotool', 'key', ...lock);
    await desktop.run('xdotool', 'key', ...Object.values(chords));
    await eventually(() => fired.length === 5);
    expect(fired, `after ${lock}`).toEqual(Object.keys(chords));
  }
  await desktop.run('xdotool', 'key', 'Caps_Lock');

  fired.length = 0;
  await desktop.run('xdotool', 'keydown', 'Escape', 'sleep', '1', 'keyup', 'Escape');
  shortcuts.unregister('Escape');
  await desktop.run('xdotool', 'key', 'Escape', 'ctrl+shift+h');
  expect(await eventually(() => fired.length > 1 && fired)).toEqual(['Escape', 'Control+Shift+H']);
  shortcuts.unregisterAll();
  shortcuts.close();
});

test('allows a chord for only one program and one action', async () => {
  const [first, second] = links.map(createShortcuts);
  expect(await first?.register('Control+Shift+H', () => {})).toBe(true);
  expect(await first?.register('Shift+Ctrl+h', () => {})).toBe(false);
  expect(await second?.register('Control+Shift+H', () => {})).toBe(false);
  expect(second?.isRegistered('Control+Shift+H')).toBe(false);
  first?.unregister('Control+Shift+H');
  await first?.register('Control+Shift+J', () => {});
  expect(await second?.register('Control+Shift+H', () => {})).toBe(true);
  first?.unregisterAll();
  second?.unregisterAll();
});

// The keys are pressed by their place: 39 is S on an American keyboard, 24 is Q, 10 is 1.
test.each([
  ['fr', 'Control+A', 24],
  ['fr', 'Control+1', 10],
  ['ru', 'Control+S', 39],
  ['ru,us', 'Control+Q', 24],
  ['us', 'Control+Q', 24],
])('after a change to the layout %s, %s is the key %i', async (layout, chord, keycode) => {
  let fired = 0;
  await lasting.register(chord, () => {
    fired += 1;
  });
  await desktop.run('setxkbmap', layout);
  const pressed = await eventually(async () => {
    await desktop.run('xdotool', 'keydown', 'Control_L', 'key', String(keycode), 'keyup', 'Control_L');
    return fired;
  });
  expect(pressed).toBeGreaterThan(0);
  lasting.unregisterAll();
});

test.each(['Control+Shift', 'Hyper+H', '', '+'])('rejects %j, which is not a chord', (chord) => {
  expect(readChord(chord)).toBe(null);
});
