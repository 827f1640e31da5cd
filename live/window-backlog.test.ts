import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createSpillFile } from './spill-file';
import {
  addWindow,
  catchUpStatus,
  type LiveWindow,
  maxMergeMs,
  mergeGapMs,
  takeWindow,
  type WaitingWindow,
} from './window-backlog';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-backlog-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** Audio in which every byte has the value of its window. */
const heard = (offsetMs: number, ms: number, value = 1): LiveWindow => ({
  offsetMs,
  enqueuedAt: offsetMs,
  pcm: new Uint8Array(32 * ms).fill(value),
});

type Given = Partial<Parameters<typeof addWindow>[2]>;
const waitingAfter = (windows: LiveWindow[], given: Given = {}) =>
  windows.reduce<WaitingWindow[]>(
    (queue, window) => addWindow(queue, window, { most: 4, isBehind: false, ...given }),
    [],
  );
const lengthsMs = (queue: readonly WaitingWindow[]) => queue.map(({ audio }) => audio.length / 32);

const apart = [heard(0, 1000), heard(5000, 1000), heard(10_000, 1000)];

test.each<[string, LiveWindow[], Given, number[]]>([
  ['joins a window to the last one after a short gap', [...apart, heard(11_600, 500)], {}, [1000, 1000, 1500]],
  ['keeps a window separate after a longer gap', [...apart, heard(11_601, 500)], {}, [1000, 1000, 1000, 500]],
  [
    'joins windows across a longer gap while the worker is behind',
    [heard(0, 1000), heard(1900, 500)],
    { isBehind: true },
    [1500],
  ],
  ['keeps overlapping audio only once', [heard(0, 1000), heard(500, 1000)], {}, [1500]],
  ['drops a window whose audio is already waiting', [heard(0, 1000), heard(500, 100)], {}, [1000]],
])('%s', (_, windows, given, expected) => {
  expect(lengthsMs(waitingAfter(windows, given))).toEqual(expected);
});

test('moves a long backlog to disk and reads it back in order', () => {
  const spill = createSpillFile(folder);
  const windows = [1, 2, 3, 4, 5, 6].map((value) => heard(value * 5000, 1000, value));
  const queue = waitingAfter(windows, { spill });
  expect(queue.filter(({ audio }) => audio instanceof Uint8Array)).toEqual([]);
  expect(statSync(join(folder, 'live-finals.spill'))).toMatchObject({ size: 6 * 32_000 });
  expect(statSync(join(folder, 'live-finals.spill')).mode & 0o777).toBe(0o600);
  let rest = queue;
  const read = windows.map(() => {
    const taken = takeWindow(rest, { spill });
    rest = taken?.rest ?? [];
    return taken?.window;
  });
  expect(read.map((window) => [window?.offsetMs, window?.pcm.length, window?.pcm[0]])).toEqual(
    windows.map(({ offsetMs, pcm }) => [offsetMs, pcm.length, pcm[0]]),
  );
  spill.close();
  spill.close();
});

test.each<[string, LiveWindow[], boolean, number]>([
  ['one of two neighbours', [heard(0, 3000), heard(3100, 3000)], false, 3000],
  ['two neighbours together at the end', [heard(0, 3000), heard(3100, 3000)], true, 6000],
  ['overlapping ones always together', [heard(0, 3000), heard(2900, 3000)], false, 5900],
  ['never two together across a long silence', [heard(0, 3000), heard(6000, 3000)], true, 3000],
])('takes windows from the backlog: %s', (_, windows, isDraining, lengthMs) => {
  const queue = windows.map(({ pcm, ...window }) => ({ ...window, audio: pcm }));
  expect(takeWindow(queue, { isDraining })?.window.pcm.length).toBe(32 * lengthMs);
});

test('joins more windows the further behind it is', () => {
  const gaps = [
    [1, 0],
    [1, 800],
    [1, 801],
    [2, 501],
    [8, 6001],
    [1, 12_001],
  ] as const;
  expect(gaps.map(([waiting, lag]) => mergeGapMs(waiting, lag))).toEqual([280, 280, 600, 600, 2400, 2400]);
  const lengths = [
    [2, 0],
    [2, 701],
    [3, 1501],
    [2, 30_000],
    [3, 30_000],
  ] as const;
  expect(lengths.map(([waiting, lag]) => maxMergeMs(waiting, lag))).toEqual([3600, 4500, 11_000, 4500, 24_000]);
});

test('reports catching up once many windows with more than six seconds of speech are waiting', () => {
  const queueOf = (count: number, everyMs: number) =>
    Array.from({ length: count }, (_, i) => ({
      offsetMs: 75_000 + i * everyMs,
      enqueuedAt: 0,
      audio: new Uint8Array(32),
    }));
  expect(catchUpStatus(queueOf(7, 1001), 4)).toEqual({
    catchingUp: true,
    pendingFinals: 7,
    lagMs: 6006,
    oldestOffsetMs: 75_000,
  });
  expect([catchUpStatus(queueOf(7, 1000), 4), catchUpStatus(queueOf(6, 2000), 4)]).toMatchObject([
    { catchingUp: false },
    { catchingUp: false },
  ]);
});
