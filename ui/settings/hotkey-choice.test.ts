import { expect, test } from 'vitest';
import { defaultStored, type HotkeyAction, persistShape } from '../../core/hotkeys';
import { translate } from '../strings';
import { hotkeyChoices, hotkeyRefusal } from './hotkey-choice';

test.each([
  ['openTavlo', 'Control+Shift+H', 'hotkeyClashTavlo'],
  ['openTavlo', 'Control+Alt+Shift+Q', 'hotkeyClashReserved'],
  ['openTavlo', 'Shift+K', 'hotkeyNeedsModifier'],
  ['openTavlo', 'Control+Shift+K', null],
  ['showBar', 'off', null],
])('checks whether %s can be set to %s: %s', (action, mode, refusal) => {
  expect(hotkeyRefusal({ ...defaultStored, [action]: mode }, action as HotkeyAction, 'linux')).toBe(refusal);
});

test('accepts the default again, even if another action has taken its keys', () => {
  expect(hotkeyRefusal({ ...defaultStored, showBar: 'Control+Shift+H' }, 'quickCapture', 'linux')).toBeNull();
});

test('lists a saved choice only once, however it was written', () => {
  const labels = (hotkeys: object, action: HotkeyAction) =>
    hotkeyChoices(persistShape(hotkeys), action, 'darwin', (key) => translate('en', key)).map(({ label }) => label);
  const usual = ['Default (Cmd+Shift+P)', 'Cmd+Shift+P', 'Alt+Cmd+P', 'Alt+Shift+P'];
  expect(labels({ pauseResume: 'Command+Alt+P' }, 'pauseResume')).toEqual([...usual, 'Record new shortcut', 'Off']);
  expect(labels({ showBar: 'cmd+k' }, 'showBar')).toContain('Cmd+K');
});
