import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MurriBridge } from '../../app/operations';
import type { RecorderConfig, RecorderControlAction } from '../../capture/recorder/recorder-messages';
import type { RecorderStatus } from '../../capture/recorder/recorder-status';
import { notStartedMessage } from '../../capture/sources/capture-sources';
import type { CapturePreflight } from '../../capture/sources/preflight';
import { told } from '../../core/told-failures';
import { userError } from '../../core/user-error';
import type { RecordingView } from '../../library/recording-view';
import type { Capture, CaptureHost } from './capture';
import { createScreenRecorderControl } from './screen-recorder-control';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers());

const blocked = {
  action: 'block',
  message: 'Microphone access is off.',
  settingsPane: 'microphone',
  skipMic: true,
} as CapturePreflight;

function whenSaid() {
  let settle = (_error?: string) => {};
  const said = new Promise<void>((resolve, reject) => {
    settle = (error) => (error ? reject(new Error(error)) : resolve());
  });
  return {
    said,
    say(error?: string) {
      settle(error);
      return vi.advanceTimersByTimeAsync(0);
    },
  };
}

/** Opens a recorder whose captures start when the test says so. */
async function openRecorder(
  config: Partial<RecorderConfig> = {},
  answers: Partial<Record<keyof MurriBridge, unknown>> = {},
  { isSlow = false } = {},
) {
  const calls: string[] = [];
  const statuses: RecorderStatus[] = [];
  const listeners: Record<string, (...values: never[]) => void> = {};
  const murri = new Proxy({} as MurriBridge, {
    get(_target, name: keyof MurriBridge) {
      if (name === 'platform') return answers.platform ?? 'linux';
      if (name.startsWith('on')) return (listener: () => void) => Object.assign(listeners, { [name]: listener });
      if (name === 'publishRecorderStatus') return (status: RecorderStatus) => void statuses.push(status);
      return async () => {
        calls.push(name);
        if (name === 'getRecorderConfig') return { sourceId: 'screen:1', quality: 'compact', ...config };
        return answers[name] ?? null;
      };
    },
  });

  const captures: {
    host: CaptureHost;
    ready: (error?: string) => Promise<unknown>;
    start: (error?: string) => Promise<unknown>;
  }[] = [];
  createScreenRecorderControl({
    murri,
    createCapture(host) {
      let session = '';
      const [prepared, started] = [whenSaid(), whenSaid()];
      captures.push({ host, ready: prepared.say, start: started.say });
      if (!isSlow) void prepared.say();
      const note = (name: string) => () => void calls.push(`capture.${name}`);
      return {
        sessionId: () => session,
        prepare: () => prepared.said,
        async start() {
          calls.push('capture.start');
          await started.said;
          session = 'one';
          host.onRecordingStarted();
        },
        stop: note('stop'),
        pause: note('pause'),
        resume: note('resume'),
        freeze: async () => {},
        drain: async () => {},
        save: async () => {
          calls.push('capture.save');
          if (answers.finishRecording instanceof Error) throw answers.finishRecording;
          return answers.finishRecording as RecordingView;
        },
        release: note('release'),
        cancel: async () => note('cancel')(),
        noteSnapshot: async () => {},
      } satisfies Capture;
    },
  }).begin();
  const hear = (name: keyof MurriBridge, value: unknown) => listeners[name]?.(value as never);
  await vi.advanceTimersByTimeAsync(0);
  return {
    calls,
    statuses,
    captures,
    hear,
    status: () => statuses.at(-1) ?? {},
    async control(action: RecorderControlAction) {
      hear('onRecorderControl', action);
      await vi.advanceTimersByTimeAsync(0);
    },
  };
}

const afterSeconds = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

test('counts down, measures the time without pauses and sleep, and closes when the capture is saved', async () => {
  const recorder = await openRecorder({}, { finishRecording: { id: 'one' } });
  await afterSeconds(3.9);
  expect(recorder.statuses.map(({ phase, count }) => `${phase} ${count}`).slice(1)).toEqual(
    [3, 2, 1, 0].map((count) => `countdown ${count}`),
  );
  expect(recorder.calls).not.toContain('capture.start');
  await afterSeconds(0.1);
  await recorder.captures[0]?.start();
  await afterSeconds(2);
  await recorder.control({ action: 'pause' });
  await afterSeconds(5);
  await recorder.control({ action: 'resume' });
  // The computer sleeps for an hour.
  vi.setSystemTime(Date.now() + 3_600_000);
  await afterSeconds(1);
  await recorder.control({ action: 'pause' });
  expect(recorder.status()).toMatchObject({ phase: 'recording', paused: true, elapsed: 3000 });
  await recorder.control({ action: 'stop', source: 'overlay' });
  expect(recorder.status()).toMatchObject({ phase: 'saving', error: '' });
  // The second click of a double click on "Stop" must still hit the bar, and not the program below.
  await afterSeconds(0.3);
  expect(recorder.calls).not.toContain('recorderDone');
  await afterSeconds(0.1);
  expect(recorder.calls).toContain('recorderDone');
});

test('shows an error instead of the countdown if the microphone is blocked, until the user goes on without it', async () => {
  const allowed = { capturePreflight: { action: 'proceed' } };
  const recorder = await openRecorder({ mic: true, preflight: blocked }, allowed);
  expect(recorder.status()).toMatchObject({ phase: 'error', error: blocked.message, preflight: blocked });
  await afterSeconds(10);
  expect(recorder.captures).toHaveLength(0);
  await recorder.control({ action: 'preflight-skip-mic' });
  expect(recorder.status()).toMatchObject({ phase: 'countdown', count: 3, error: '' });
  expect(recorder.status().preflight).toBeUndefined();
});

test('says why a start failed, and tries again without a countdown', async () => {
  const recorder = await openRecorder();
  await afterSeconds(4);
  await recorder.captures[0]?.start('That screen is no longer available. Go back and pick it again.');
  expect(recorder.status()).toMatchObject({ phase: 'error', error: expect.stringContaining('no longer available') });
  await recorder.control({ action: 'retry' });
  expect(recorder.captures).toHaveLength(2);
  await recorder.captures[1]?.start();
  expect(recorder.status()).toMatchObject({ phase: 'recording', error: '' });
});

test('offers the system settings on macOS if the permission to record the screen is missing', async () => {
  const recorder = await openRecorder({}, { platform: 'darwin' });
  await afterSeconds(4);
  await recorder.captures[0]?.start(notStartedMessage('darwin'));
  expect(recorder.status()).toMatchObject({ phase: 'error', preflight: { settingsPane: 'screen', skipMic: false } });
});

test('shows "Go" only when everything is open', async () => {
  const recorder = await openRecorder({}, {}, { isSlow: true });
  await afterSeconds(6);
  expect(recorder.status()).toMatchObject({ phase: 'countdown', count: 1 });
  await recorder.captures[0]?.ready();
  expect(recorder.status()).toMatchObject({ phase: 'countdown', count: 0 });
  await afterSeconds(1);
  expect(recorder.calls).toContain('capture.start');
});

test("ends the countdown at once if something can't be opened", async () => {
  const recorder = await openRecorder({}, {}, { isSlow: true });
  await afterSeconds(1);
  await recorder.captures[0]?.ready('Capture did not start.');
  await afterSeconds(10);
  expect(recorder.status()).toMatchObject({ phase: 'error', error: 'Capture did not start.' });
  expect(recorder.calls).not.toContain('capture.start');
});

test.each([
  ['during the countdown', 2],
  ['while it starts', 4],
])('closes the recorder and every device if the user cancels %s', async (_name, seconds) => {
  const recorder = await openRecorder();
  await afterSeconds(seconds);
  await recorder.control({ action: 'cancel-start' });
  expect(recorder.calls.slice(-3)).toEqual(['capture.release', 'capture.cancel', 'abortRecorder']);
  await afterSeconds(10);
  expect(recorder.calls.includes('capture.start')).toBe(seconds === 4);
});

test('discards the session and then closes the recorder if it is stopped before anything is recorded', async () => {
  const recorder = await openRecorder();
  await afterSeconds(4);
  await recorder.control({ action: 'stop' });
  expect(recorder.calls.slice(-2)).toEqual(['capture.cancel', 'abortRecorder']);
  expect(recorder.status().error).toBe('Nothing was captured. Start again and wait for Recording before you stop.');
});

test('closes the recorder after saving has failed twice', async () => {
  const recorder = await openRecorder();
  await afterSeconds(4);
  await recorder.captures[0]?.start();
  await recorder.control({ action: 'cancel-start' });
  await recorder.control({ action: 'stop' });
  expect(recorder.status()).toMatchObject({ phase: 'error', error: expect.stringContaining('Nothing was saved') });
  expect(recorder.calls).not.toContain('abortRecorder');
  await recorder.control({ action: 'stop' });
  expect(recorder.calls).toContain('abortRecorder');
});

test('saves the same capture when the user tries again after a failure, instead of starting another', async () => {
  const answers = { finishRecording: userError('LIBRARY_AWAY', 'Connect the drive.') as unknown };
  const recorder = await openRecorder({}, answers);
  await afterSeconds(4);
  await recorder.captures[0]?.start();
  await recorder.control({ action: 'stop' });
  expect(recorder.status()).toMatchObject({ phase: 'error', error: 'Connect the drive.', kept: true });
  answers.finishRecording = { id: 'one' };
  await recorder.control({ action: 'retry' });
  await afterSeconds(1);
  expect(recorder.captures).toHaveLength(1);
  expect(recorder.calls).toContain('recorderDone');
});

test("doesn't say that an empty capture was kept", async () => {
  const [, sentence] = told.recordingEmpty;
  const overTheBridge = new Error(`Error invoking remote method 'finish-recording': Error: ${sentence}`);
  const recorder = await openRecorder({}, { finishRecording: overTheBridge });
  await afterSeconds(4);
  await recorder.captures[0]?.start();
  await recorder.control({ action: 'stop' });
  expect(recorder.status()).toMatchObject({ phase: 'error', error: sentence, kept: false });
});
