import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAppState } from '../../app/app-state';
import type { Capture, CaptureSource, PlatformWindow } from '../../platform';
import type { RecorderConfig } from '../recorder/recorder-messages';
import type { OpenRecorder } from '../recorder/recorder-state';
import { createCaptureGrant } from './capture-grant';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a recorder hears of the system sound that comes late, and one that failed is opened anew', async () => {
  const screen: CaptureSource = { id: 'screen:1', kind: 'screen', title: 'Screen' };
  const window = {} as PlatformWindow;
  const recorder = { window, config: { sourceId: screen.id } as RecorderConfig } as OpenRecorder;
  const openSystemSound = vi.fn<Capture['openSystemSound']>();
  const grant = createCaptureGrant({
    platform: 'linux',
    capture: { sources: async () => [], access: () => 'granted', systemSoundDevice: 'Speakers', openSystemSound },
    state: { ...createAppState(), recorder, captureGrant: screen, systemAudio: true },
  });
  const device = async () => {
    const prepared = grant.prepareCapture(window);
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
