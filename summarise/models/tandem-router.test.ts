import { expect, test } from 'vitest';
import { routeTask } from './tandem-router';

const both = { fast: true, accurate: true };

test.each([
  ['topicTags', '', { present: { accurate: true } }, null],
  ['topicTags', 'accurate', { present: { accurate: true } }, 'accurate'],
  ['instantAsk', 'accurate', { present: both }, 'fast'],
  ['fullSummary', 'fast', { present: both }, 'accurate'],
  ['hardAsk', 'fast', { present: { fast: true } }, 'fast'],
  ['fullSummary', 'fast', {}, null],
  ['refineSummary', 'accurate', { present: both, idle: true }, null],
  ['refineSummary', 'accurate', { present: both, idle: true, charging: true }, 'accurate'],
  ['refineSummary', 'fast', { present: both, idle: true, charging: true }, null],
  ['toString', 'fast', { present: { fast: true } }, 'fast'],
] as const)('for the task %s, with %j chosen and %o, returns %s', (task, localModelId, machine, model) => {
  expect(routeTask(task, { localModelId, builtInLocalModel: false }, machine)).toBe(model);
});

test('uses a built-in model for quick tasks, and for all tasks if there is no other', () => {
  const settings = { localModelId: 'fast', builtInLocalModel: true };
  expect(['instantAsk', 'fullSummary', 'anything'].map((task) => routeTask(task, settings))).toEqual(
    Array(3).fill('rapid'),
  );
  expect(routeTask('fullSummary', settings, { present: { fast: true } })).toBe('fast');
});
