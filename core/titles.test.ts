import { expect, test } from 'vitest';
import { isGenericTitle, isPlaceholderTitle } from './titles';

test.each([
  ['', true, true],
  [' Recording ', true, true],
  ['Untitled meeting', true, true],
  ['Zoom Meeting', true, true],
  ['Teams meeting | Weekly', false, true],
  ['Stand-up – 3 May', false, true],
  ['Call: supplier', false, true],
  ['Call-centre in Leeds', false, false],
  ['Teams-Umstellung', false, false],
  ['Zoom 123', false, false],
  ['Sync with design', false, false],
  ['Budget call', false, false],
  ['Project Atlas: weekly sync', false, false],
])('"%s" is a placeholder: %s; it says nothing as the title of a window: %s', (title, placeholder, generic) => {
  expect([isPlaceholderTitle(title), isGenericTitle(title)]).toEqual([placeholder, generic]);
});
