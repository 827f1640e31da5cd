import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFramePaintLoop } from './frame-paint-loop';
import { createRecorder } from './media-encoder';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A display whose pictures come at the given times. */
const picturesAt = (times: number[]) => (shown: () => void) => {
  const timers = times.map((time) => setTimeout(shown, time - Date.now()));
  return () => timers.forEach(clearTimeout);
};

test.each([
  ['60 frames a second are halved', Array.from({ length: 60 }, (_, i) => i * 16.67), 30],
  // A display hands over its frames when it is drawn itself: some late, and the next ones in time again.
  [
    'frames that come unevenly are all painted',
    Array.from({ length: 30 }, (_, i) => i * 33.34 + (i % 3 === 1 ? 16 : 0)),
    30,
  ],
])('%s', async (_name, times, paints) => {
  vi.setSystemTime(0);
  const onPicture = picturesAt(times);
  const loop = createFramePaintLoop({ onPicture, fps: 30, width: 1, height: 1, paint: () => {}, now: Date.now });
  await vi.advanceTimersByTimeAsync(1_010);
  loop.stop();
  expect(loop.stats().paints).toBeGreaterThanOrEqual(paints - 1);
  expect(loop.stats().paints).toBeLessThanOrEqual(paints + 1);
});

test('a picture that comes during a slow paint is painted after it', async () => {
  vi.setSystemTime(0);
  const slowOnce = [60];
  const painted: number[] = [];
  const paint = async () => {
    painted.push(Date.now());
    await new Promise((resolve) => setTimeout(resolve, slowOnce.shift() ?? 5));
  };
  const onPicture = picturesAt([0, 33, 67, 100]);
  const loop = createFramePaintLoop({ onPicture, fps: 30, width: 1, height: 1, paint, now: Date.now });
  await vi.advanceTimersByTimeAsync(120);
  loop.stop();
  expect(painted).toEqual([0, 60, 67, 100]);
});

test('a still picture is painted now and then, and never while the last paint runs', async () => {
  let running = 0;
  let most = 0;
  const paint = async () => {
    running += 1;
    most = Math.max(most, running);
    await new Promise((resolve) => setTimeout(resolve, 100));
    running -= 1;
  };
  const onPicture = picturesAt([0, 40]);
  const loop = createFramePaintLoop({ onPicture, fps: 30, width: 1, height: 1, paint, now: Date.now });
  await vi.advanceTimersByTimeAsync(3_000);
  loop.stop();
  expect(most).toBe(1);
  expect(loop.stats().paints).toBeGreaterThan(6);
});

/** An engine's encoder that knows some types, and fails to start with others of them. */
function engine(supported: string[], broken: string[] = []) {
  return class {
    mimeType: string;
    static isTypeSupported = (type: string) => supported.includes(type);
    constructor(_stream: MediaStream, { mimeType = '' }: MediaRecorderOptions = {}) {
      if (broken.includes(mimeType)) throw new Error('broken');
      this.mimeType = mimeType;
    }
  } as unknown as typeof MediaRecorder;
}
const VP8 = 'video/webm;codecs=vp8,opus';

test.each([
  ['webm', [VP8, 'video/mp4'], [], { mime: VP8, fellBack: false }],
  ['mp4', [VP8, 'video/mp4'], [], { mime: 'video/mp4', fellBack: false }],
  ['mp4', [VP8, 'video/mp4'], ['video/mp4'], { mime: VP8, fellBack: true }],
  ['mp4', [VP8], [], { mime: VP8, fellBack: true }],
  ['webm', [], [], { mime: 'video/webm', fellBack: false }],
] as const)('asked for %s, an engine with %j (broken: %j) writes %j', (container, supported, broken, expected) => {
  const encoder = engine([...supported], [...broken]);
  expect(createRecorder({} as MediaStream, container, {}, encoder)).toMatchObject(expected);
});

test('an engine without any encoder says so', () => {
  const encoder = engine([], ['']);
  expect(() => createRecorder({} as MediaStream, 'mp4', {}, encoder)).toThrow('Could not start the recorder.');
});
