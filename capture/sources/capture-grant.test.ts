import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAppState } from '../../app/app-state';
import type { Capture, CaptureSource, PlatformWindow } from '../../platform';
import type { RecorderConfig } from '../recorder/recorder-messages';
import type { OpenRecorder } from '../recorder/recorder-state';
import { createCaptureGrant } from './capture-grant';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const screen: CaptureSource = { id: 'screen:1', kind: 'screen', title: 'Screen' };
const recorderOf = (sourceId: string) =>
  ({ window: {} as PlatformWindow, config: { sourceId } as RecorderConfig }) as OpenRecorder;

const noSound = {
  sources: async () => [],
  access: () => 'granted' as const,
  systemSoundDevice: '',
  openSystemSound: async () => null,
};

test('gives a recorder a sound device that opens late, and tries again after a failure', async () => {
  const recorder = recorderOf(screen.id);
  const openSystemSound = vi.fn<Capture['openSystemSound']>();
  const grant = createCaptureGrant({
    platform: 'linux',
    capture: { ...noSound, systemSoundDevice: 'Speakers', openSystemSound },
    state: { ...createAppState(), recorder, captureGrant: screen, systemAudio: true },
  });
  const device = async () => {
    const prepared = grant.prepareCapture(recorder.window);
    await vi.runAllTimersAsync();
    return (await prepared).systemSoundDevice;
  };
  const close = vi.fn(async () => {});

  openSystemSound.mockResolvedValueOnce(null);
  expect(await device()).toBe('');
  let open = (_sound: { close: typeof close }) => {};
  openSystemSound.mockReturnValueOnce(
    new Promise((resolve) => {
      open = resolve;
    }),
  );
  expect(await device()).toBe('Speakers');
  expect(await device()).toBe('Speakers');
  expect(openSystemSound).toHaveBeenCalledTimes(2);
  grant.dropGrant();
  open({ close });
  await vi.runAllTimersAsync();
  expect(close).toHaveBeenCalledOnce();
});

test('changes nothing for the next recorder when a closed one finishes looking for its window', async () => {
  const closed = recorderOf('window:1');
  const window = { id: 'window:1', kind: 'window', title: 'Notes', thumbnail: null, icon: null } as const;
  const state = { ...createAppState(), recorder: closed };
  const capture = { ...noSound, sources: async () => [window] };
  const grant = createCaptureGrant({ platform: 'linux', capture, state });
  const preparing = grant.prepareCapture(closed.window);
  const next = { recorder: recorderOf(screen.id), captureGrant: screen, selectedSourceId: screen.id };
  Object.assign(state, next);
  await expect(preparing).rejects.toMatchObject({ code: 'RECORDER_GONE' });
  expect(state).toMatchObject(next);
});
