import { expect, test } from 'vitest';
import { isNewTag, pickTag } from './tag-picking';

test.each([
  ['des', 'Design'],
  ['dea', 'Ideas'],
  ['IDEAS ', 'Ideas'],
  ['cafe', 'Café'],
  // This tag is applied already, so the text stays as it is.
  ['rel', 'rel'],
  [' Rollout ', 'Rollout'],
  ['  ', ''],
])('Enter after %j adds %j', (typed, tag) => {
  expect(pickTag(typed, ['Release'], ['Ideas', 'Design', 'Release', 'Café'])).toBe(tag);
});

test.each([
  ['ideas', false],
  ['release', false],
  [' ', false],
  ['idea', true],
])('recognises whether %j is a new tag: %s', (typed, isNew) => {
  expect(isNewTag(typed, ['Release'], ['Ideas'])).toBe(isNew);
});
