import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TestTrack, testStream } from '../../tests/media-stream';
import { createDeadAirDetector, createMissingSoundDetector, createStallWatchdog } from './mic-health';
import { isBluetoothInput, openMicWithFallback } from './microphone';
import { createTrackWatcher, type TrackWatcherOptions } from './track-watcher';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['Galaxy Buds2 Pro', true],
  ['Hands-Free AG Audio', true],
  ['Bose QC45', true],
  ['WH-1000XM4', true],
  ['USB Headset', true],
  ['Built-in Microphone', false],
  ['Verbose Audio', false],
])('%s is a Bluetooth device: %s', (label, isBluetooth) => {
  expect(isBluetoothInput(label)).toBe(isBluetooth);
});

test('opens another microphone if the wanted one fails, and headsets last', async () => {
  const input = (deviceId: string, label: string) => ({ kind: 'audioinput', deviceId, label, groupId: '' }) as const;
  const asked: unknown[] = [];
  const stream = await openMicWithFallback(
    async ({ audio }) => {
      asked.push(audio);
      if (asked.length < 3) throw new Error('busy');
      return testStream(new TestTrack());
    },
    { noiseSuppression: true, deviceId: { exact: 'gone' } },
    async () => [input('buds', 'AirPods'), input('desk', 'Desk microphone')],
  );
  expect(stream).not.toBeNull();
  expect(asked.slice(1)).toEqual([{ noiseSuppression: true, deviceId: { exact: 'desk' } }, { noiseSuppression: true }]);
});

function watch(track: TestTrack, options: Partial<TrackWatcherOptions> = {}) {
  const start = Date.now();
  const events: string[] = [];
  const note = (name: string) => events.push(`${name} ${Date.now() - start}`);
  let changed = () => {};
  const end = createTrackWatcher({
    track: track.asTrack,
    isStopping: () => false,
    async reopen() {
      note('open');
      return null;
    },
    adopt: (stream) => stream.getAudioTracks()[0],
    onDrop: () => note('drop'),
    onRestore: () => note('restore'),
    deviceGone: async () => false,
    onDeviceChange(listener) {
      changed = listener;
      return () => {};
    },
    ...options,
  });
  return { events, end, plug: () => changed() };
}

test('reopens an ended microphone with longer and longer waits, and at once when a device is plugged in', async () => {
  const track = new TestTrack();
  const { events, plug } = watch(track);
  track.end();
  await vi.advanceTimersByTimeAsync(400_000);
  const waits = [0, 1_500, 2_700, 4_860, 8_748, 15_746, ...Array.from({ length: 7 }, () => 20_000)];
  let at = 0;
  const expected = waits.map((wait) => {
    at += wait;
    return `open ${at}`;
  });
  expect(events).toEqual(['drop 0', ...expected]);
  plug();
  await vi.advanceTimersByTimeAsync(1_500);
  expect(events.slice(-2)).toEqual(['open 400000', 'open 401500']);
});

test('ignores a short mute, and keeps a device that comes back by itself', async () => {
  const track = new TestTrack();
  const late = new TestTrack();
  const reopen = () => new Promise<MediaStream>((resolve) => setTimeout(() => resolve(testStream(late)), 5_000));
  const { events } = watch(track, { reopen });
  track.mute(true);
  await vi.advanceTimersByTimeAsync(1_100);
  track.mute(false);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(events).toEqual([]);
  track.mute(true);
  await vi.advanceTimersByTimeAsync(2_000);
  track.mute(false);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(events).toEqual(['drop 3300', 'restore 4100']);
  expect(late.readyState).toBe('ended');
});

test('opens nothing after the watch has ended, and stops a device that opens late', async () => {
  const track = new TestTrack();
  const late = new TestTrack();
  const reopen = () => new Promise<MediaStream>((resolve) => setTimeout(() => resolve(testStream(late)), 500));
  const { events, end } = watch(track, { reopen });
  track.end();
  end();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([events, late.readyState]).toEqual([['drop 0'], 'ended']);
});

test('reports exact silence as a fault, less and less often as long as it lasts', () => {
  const onDeadAir = vi.fn();
  const detector = createDeadAirDetector({ isStopping: () => false, onDeadAir });
  const push = (blocks: number, level: number) => {
    for (let i = 0; i < blocks; i += 1) detector.push([level]);
  };
  push(47, 0);
  push(1, 0.001);
  push(47, 0);
  expect(onDeadAir).not.toHaveBeenCalled();
  push(1, 0);
  detector.reset();
  push(95, 0);
  expect(onDeadAir).toHaveBeenCalledTimes(1);
  push(1, 0);
  expect(onDeadAir).toHaveBeenCalledTimes(2);
});

test('asks about a muted microphone after ten seconds at the start, and after a minute later on', () => {
  const told: string[] = [];
  const detector = createMissingSoundDetector({
    isAwaited: () => true,
    onMissing: () => told.push('missing'),
    onHeard: () => told.push('heard'),
  });
  /** Each block lasts 43 milliseconds. */
  const push = (seconds: number, level: number) => {
    for (let i = 0; i < seconds / 0.043; i += 1) detector.push([level]);
  };
  push(9, 0);
  expect(told).toEqual([]);
  push(2, 0);
  push(1, 0.001);
  expect(told.splice(0)).toEqual(['missing', 'heard']);
  push(55, 0);
  push(1, 0.001);
  push(55, 0);
  expect(told).toEqual([]);
  push(10, 0);
  push(1, 0.001);
  expect(told).toEqual(['missing', 'heard']);
});

test('reports a fault when no more samples arrive, unless none are expected', () => {
  let isActive = false;
  const onStall = vi.fn();
  const { beat, stop } = createStallWatchdog({ isActive: () => isActive, onStall });
  vi.advanceTimersByTime(10_000);
  isActive = true;
  vi.advanceTimersByTime(1_900);
  beat();
  // The computer has slept, or its clock was corrected.
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(1_900);
  expect(onStall).not.toHaveBeenCalled();
  vi.advanceTimersByTime(10_000);
  expect(onStall).toHaveBeenCalledTimes(1);
  stop();
});
