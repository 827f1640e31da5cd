import { expect, test } from 'vitest';
import { formatRecorderLog } from '../recorder/recorder-log';
import { mergeTiming, parseRecStagingId, resolveRecoveredDuration, updateMicGaps } from './screen-staging';

test("keeps the times in a checkpoint that a report doesn't mention", () => {
  const micGaps = [{ dropAtMs: 1, restoreAtMs: null }];
  const before = { liveMs: 4_000, pausedMs: 700, durationMs: 4_000, event: 'pause', micGaps };
  expect(mergeTiming(before, { liveMs: 5_000.4 })).toEqual({ ...before, liveMs: 5_000, durationMs: 5_000 });
  expect(mergeTiming(before, { pausedMs: 0, event: 'live' })).toEqual({ ...before, pausedMs: 0, event: 'live' });
  expect(mergeTiming(null, { liveMs: 'soon', pausedMs: '' })).toEqual({
    liveMs: 0,
    pausedMs: 0,
    durationMs: 0,
    event: '',
  });
});

test('closes the last gap when the microphone returns, or adds an empty one', () => {
  const twice = updateMicGaps(updateMicGaps([], false, 10), false, 20);
  expect(updateMicGaps(twice, true, 30)).toEqual([
    { dropAtMs: 10, restoreAtMs: null },
    { dropAtMs: 20, restoreAtMs: 30 },
  ]);
  expect(updateMicGaps([], true, 5)).toEqual([{ dropAtMs: 5, restoreAtMs: 5 }]);
});

test('subtracts pauses from measured durations, but not from reported ones', () => {
  expect(resolveRecoveredDuration({ reportedMs: 12_000, pausedMs: 3_000 })).toBe(12_000);
  expect(resolveRecoveredDuration({ videoMs: 10_000, audioMs: 9_000, pausedMs: 3_000 })).toBe(7_000);
  expect(resolveRecoveredDuration({ videoMs: 10_000, pausedMs: 12_000 })).toBe(0);
});

test('recognises a staging folder only by its exact name', () => {
  const id = '0B8E5F0C-6f0e-4a57-8a0c-2d9f5b1c7e11';
  expect(parseRecStagingId(`rec-${id}`)).toBe(id);
  for (const name of [`rec-${id}x`, 'rec-1', `ai-${id}`, id]) expect(parseRecStagingId(name)).toBe('');
});

test.each([
  ['display-awake', { on: false }, 'display-awake off id='],
  ['mic-attached', { label: 'Mic', bluetooth: true, latency: 0.01 }, 'mic attached label=Mic bluetooth=1 latency=0.01'],
  ['step', { phase: 'finish', kind: 'microphone' }, 'step finish=microphone'],
  ['preflight', { action: 'block', mic: 'on', probe: '' }, 'preflight result=block screen= mic=on camera='],
  [
    'stop-final',
    { liveMs: 10.6, sinceStopMs: -3, monotonic: false, source: 'tray' },
    'stop-final liveMs=11 pausedMs=0 durationMs=0 source=tray monotonic=0 sinceStopMs=0',
  ],
])('formats the log line of %s', (event, fields, line) => {
  expect(formatRecorderLog(event, fields)).toBe(`[recorder] ${line}`);
});
