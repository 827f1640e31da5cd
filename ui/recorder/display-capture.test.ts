import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TestTrack, testStream } from '../../tests/media-stream';
import { createCaptureLossPolicy, decideCaptureLoss } from './capture-loss';
import { type DisplayRequest, openDisplayCapture, runDisplayRecaptureLoop } from './display-capture';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const picture = () => new TestTrack({ kind: 'video' });
const NO_SOUND = 'System audio unavailable';

test('captures without system sound if it takes too long to open, and stops it if it opens later', async () => {
  const late = testStream(picture(), new TestTrack());
  const asked: [number, boolean][] = [];
  const request: DisplayRequest = ({ audio }) => {
    asked.push([Date.now() - start, audio]);
    return audio
      ? new Promise((resolve) => setTimeout(() => resolve(late), 6_000))
      : Promise.resolve(testStream(picture()));
  };
  const start = Date.now();
  const opening = openDisplayCapture(request, {}, true);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await opening).toMatchObject({ systemTrack: null, notice: NO_SOUND });
  expect(asked).toEqual([
    [0, true],
    [4_000, false],
  ]);
  expect(late.getTracks().map(({ readyState }) => readyState)).toEqual(['ended', 'ended']);
});

test('tries once more when a display delivers no picture, then fails', async () => {
  const streams = [testStream(new TestTrack()), testStream()];
  const opening = openDisplayCapture(async () => streams.shift() ?? testStream(picture()), {}, true);
  await expect(opening).rejects.toThrow('Screen capture returned no video. Pick another source and try again.');
});

test('tells the user what to check when the display never opens', async () => {
  const opening = openDisplayCapture(() => new Promise(() => {}), {}, false, 8_000, 'darwin');
  const refused = expect(opening).rejects.toThrow(/^Capture did not start\. .* then quit and reopen Tavlo\.$/);
  await vi.advanceTimersByTimeAsync(8_000);
  await refused;
});

test.each([
  [undefined, [0, 500, 1_500, 3_000, 5_000, 7_500]],
  // The display wakes up after 1.1 seconds, and is tried again at once.
  [1_100, [0, 500, 1_100, 2_600, 4_600, 7_100]],
])('tries to capture a lost display again for nine seconds (wake at %s)', async (wakeAt, expected) => {
  const attempts: number[] = [];
  const start = performance.now();
  // The computer has slept, or its clock was corrected.
  setTimeout(() => vi.setSystemTime(Date.now() + 3_600_000), 1_000);
  const loop = runDisplayRecaptureLoop({
    refreshGrant: async () => 'empty-grant',
    capture: async () => ({ stream: null, result: 'throw' }),
    adopt: () => true,
    isStopping: () => false,
    onAttempt: () => attempts.push(performance.now() - start),
    subscribeWake(woke) {
      const timer = wakeAt && setTimeout(woke, wakeAt);
      return () => clearTimeout(timer);
    },
  });
  await vi.advanceTimersByTimeAsync(12_000);
  expect(await loop).toBe(false);
  expect(attempts).toEqual(expected);
});

const lost = {
  stopping: false,
  swapping: false,
  cause: 'video',
  videoLive: false,
  audioLive: true,
  wantSystem: false,
  restored: false,
  recaptureFirst: false,
} as const;

test.each([
  [{}, 'save'],
  [{ stopping: true }, 'ignore'],
  [{ swapping: true }, 'ignore'],
  [{ cause: 'audio', videoLive: true }, 'continue'],
  [{ wantSystem: true, audioLive: false }, 'recapture'],
  [{ wantSystem: true, audioLive: false, restored: true }, 'save'],
  [{ recaptureFirst: true }, 'recapture'],
  [{ recaptureFirst: true, restored: true }, 'save'],
] as const)('when a track ends with %j, the decision is: %s', (facts, decision) => {
  expect(decideCaptureLoss({ ...lost, ...facts })).toBe(decision);
});

test('captures a lost display again, and saves the recording when it is lost a second time', async () => {
  const events: string[] = [];
  const policy = createCaptureLossPolicy({
    wantSystem: true,
    videoLive: () => false,
    audioLive: () => false,
    isStopping: () => false,
    onDropAudio: () => events.push('no sound'),
    async recapture() {
      events.push('recapture');
      return true;
    },
    save: () => events.push('save'),
  });
  policy.loss('video');
  policy.loss('audio');
  await vi.advanceTimersByTimeAsync(0);
  policy.loss('video');
  expect(events).toEqual(['no sound', 'recapture', 'save']);
});
