import { afterEach, expect, test, vi } from 'vitest';
import { createFrameScheduler, repeatWhileVisible } from './in-sight';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('pauses repeated work while the page is hidden, and continues it at once when the page is visible again', () => {
  vi.useFakeTimers();
  const page = Object.assign(new EventTarget(), { visibilityState: 'visible' });
  vi.stubGlobal('document', page);
  const turn = (visibilityState: string) => {
    Object.assign(page, { visibilityState });
    page.dispatchEvent(new Event('visibilitychange'));
  };
  const act = vi.fn();
  const end = repeatWhileVisible(act, 1000);
  vi.advanceTimersByTime(2500);
  expect(act).toHaveBeenCalledTimes(3);
  turn('hidden');
  vi.advanceTimersByTime(60_000);
  expect(act).toHaveBeenCalledTimes(3);
  turn('visible');
  expect(act).toHaveBeenCalledTimes(4);
  end();
  turn('visible');
  expect(vi.getTimerCount()).toBe(0);
  expect(act).toHaveBeenCalledTimes(4);
});

test('requests one display frame at a time, and only while there is more to draw', () => {
  const asked: (() => void)[] = [];
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => asked.push(draw));
  let isPlaying = true;
  const frames = createFrameScheduler(() => isPlaying);
  frames.soon();
  frames.soon();
  expect(asked).toHaveLength(1);
  asked[0]?.();
  expect(asked).toHaveLength(2);
  isPlaying = false;
  asked[1]?.();
  expect(asked).toHaveLength(2);
  frames.soon();
  expect(asked).toHaveLength(3);
});
