import { expect, test, vi } from 'vitest';
import { watchLongPause } from './long-pause';

test('reminds of a long pause a few times, and of each new one', () => {
  vi.useFakeTimers();
  const minutes: number[] = [];
  let now = 0;
  let isPaused = false;
  const end = watchLongPause(
    () => isPaused,
    () => minutes.push(now),
  );
  for (now = 1; now <= 200; now += 1) {
    isPaused = (now > 10 && now <= 100) || now > 110;
    if (now === 120) end();
    vi.advanceTimersByTime(60_000);
  }
  expect(minutes).toEqual([15, 25, 40, 70, 115]);
  vi.useRealTimers();
});
