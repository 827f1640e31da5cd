import { expect, test } from 'vitest';
import { createSleepWatch } from './long-sleep';

const MINUTE = 60_000;

test.each([
  ['a night', [0, 600 * MINUTE], [true, true], true],
  ['a short sleep', [0, 14 * MINUTE], [true, true], false],
  ['a night during which it was already paused', [0, 1, 600 * MINUTE], [true, false, false], false],
  ['a long pause without sleep', [0, 1, 60 * MINUTE], [true, false, true], false],
])('pauses only a recording that ran before and after a long sleep: %s', (_what, times, recording, paused) => {
  let now = 0;
  const { hasSleptLong } = createSleepWatch(() => now);
  const answers = times.map((time, i) => {
    now = time;
    return hasSleptLong(recording[i] === true);
  });
  expect(answers.pop()).toBe(paused);
  // Each sleep is reported only once.
  expect([...answers, hasSleptLong(true)]).not.toContain(true);
});
