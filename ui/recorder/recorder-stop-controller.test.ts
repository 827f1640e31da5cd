import { beforeEach, expect, test, vi } from 'vitest';
import { createRecorderStopController, type RecorderStopHooks } from './recorder-stop-controller';
import { createRecordingClock } from './recording-clock';

test.each<[name: string, steps: [at: number, step: 'pause' | 'resume' | 'freezeStop'][], expected: object]>([
  ['stopped before it began', [[5_000, 'freezeStop']], { liveMs: 0, pausedMs: 0, stopAt: 5_000 }],
  [
    'stopped in a pause',
    [
      [20_000, 'pause'],
      [25_000, 'freezeStop'],
      [26_000, 'resume'],
    ],
    { liveMs: 10_000, pausedMs: 5_000, durationMs: 10_000, stopAt: 25_000, monotonic: true },
  ],
  [
    'paused once',
    [
      [12_000, 'pause'],
      [15_000, 'resume'],
      [30_000, 'freezeStop'],
      [31_000, 'freezeStop'],
    ],
    { liveMs: 17_000, pausedMs: 3_000, stopAt: 30_000 },
  ],
])('the length of a capture %s', (name, steps, expected) => {
  const clock = createRecordingClock(() => 99_000);
  if (!name.includes('before')) clock.markLive(10_000);
  for (const [at, step] of steps) clock[step](at);
  expect(clock.snapshot()).toMatchObject(expected);
});

test('notices when the clock is set back, but not a correction by a millisecond', () => {
  const clock = createRecordingClock();
  clock.markLive(0);
  expect([5_000, 4_999].map((at) => clock.snapshot(at).monotonic)).toEqual([true, true]);
  expect([3_000, 6_000].map((at) => clock.snapshot(at).monotonic)).toEqual([false, false]);
});

type Saved = { id: string };
let now: number;
let events: string[];
let phases: string[];

function controllerWith(hooks: Partial<RecorderStopHooks<Saved>>) {
  const note = (name: string) => async () => void events.push(name);
  const controller = createRecorderStopController<Saved>({
    now: () => now,
    pauseMedia: () => events.push('pauseMedia'),
    resumeMedia: () => events.push('resumeMedia'),
    freezeMedia: note('freeze'),
    drainWrites: note('drain'),
    hasSession: () => true,
    isAi: () => false,
    abortEmpty: note('abort'),
    save: async ({ durationMs, stopAt }) => {
      events.push(`save ${durationMs} ${stopAt}`);
      return { id: 'capture' };
    },
    onSaved: note('saved'),
    log: ({ event }) => void events.push(`log ${event}`),
    onPhase: (phase, { error }) => phases.push(error ? `${phase}: ${error}` : phase),
    ...hooks,
  });
  controller.markLive();
  controller.setRecordingPhase();
  now += 2_000;
  events = [];
  return controller;
}

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  now = 10_000;
  events = [];
  phases = [];
});

test('saves the capture step by step at the first stop, and ignores the second', async () => {
  const controller = controllerWith({});
  controller.handleControl({ action: 'stop', source: 'menu' });
  controller.handleControl({ action: 'pause' });
  await controller.requestStop('hotkey');
  await vi.waitFor(() => expect(controller.phase).toBe('idle'));
  expect(controller.stopSource).toBe('overlay');
  const steps =
    'log stop-request,freeze,log recorder-stopped,drain,log last-chunk,log stop-final,save 2000 12000,saved';
  expect(events.join()).toBe(steps);
});

test('a capture that could not be saved can be saved later, with the same length', async () => {
  let tries = 0;
  const save = async ({ durationMs, stopAt }: { durationMs: number; stopAt: number | null }) => {
    events.push(`save ${durationMs} ${stopAt}`);
    tries += 1;
    if (tries === 1) throw new Error("Error invoking remote method 'finish-recording': Error: The disk is full.");
    return { id: 'capture' };
  };
  const controller = controllerWith({ save });
  await controller.requestStop('tray');
  expect(phases.at(-1)).toBe('error: The disk is full.');
  now += 60_000;
  await controller.requestStop('tray');
  expect(phases.at(-1)).toBe('idle');
  expect(events.filter((event) => event.startsWith('save '))).toEqual(['save 2000 12000', 'save 2000 12000']);
});

test.each<[Partial<RecorderStopHooks<Saved>>, sentence: string, aborts: boolean]>([
  [{ hasSession: () => false }, 'Nothing was captured. Start again and wait for Recording before you stop.', true],
  [{ save: async () => null }, 'Nothing was saved from this capture. Try recording again.', false],
  [
    { save: async () => null, isAi: () => true, hasSession: () => false },
    'Nothing was saved from this capture. If audio was recorded it is kept on disk for recovery.',
    false,
  ],
])('tells the user what is left if a stop saved nothing (%#)', async (hooks, sentence, aborts) => {
  const controller = controllerWith(hooks);
  await controller.requestStop();
  expect(phases.at(-1)).toBe(`error: ${sentence}`);
  expect(events.includes('abort')).toBe(aborts);
});
