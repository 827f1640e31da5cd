import { runProgram } from '../../core/run-program';
import { promiseWithTimeout } from '../../core/time-limit';
import type { PagePermission, Platform } from '../../platform';
import { writeRecorderLog } from '../recorder/recorder-log';
import type { RecorderState } from '../recorder/recorder-state';
import type { CaptureGrant } from './capture-grant';
import { probeScreenAccess } from './capture-sources';
import {
  cameraSettingsUrls,
  mayUse,
  microphoneSettingsUrls,
  openMacSettings,
  readMediaStatus,
  screenSettingsUrls,
} from './media-access';
import { type CaptureInput, type PromptedInput, runCapturePreflight, type WantedInputs } from './preflight';

/** If a small picture of the screen takes longer than this, recording it won't work either. */
const PROBE_LIMIT_MS = 4000;

const SETTINGS_URLS: Record<CaptureInput, string[]> = {
  screen: screenSettingsUrls,
  camera: cameraSettingsUrls,
  microphone: microphoneSettingsUrls,
};

type Outside = {
  platform: Pick<Platform, 'name' | 'capture' | 'openers'>;
  state: Pick<RecorderState, 'captureGrant'>;
  grant: Pick<CaptureGrant, 'screenAccess'>;
};

export type CapturePermissions = ReturnType<typeof createCapturePermissions>;

/** Checks what the system lets Tavlo record, and opens the system's settings. */
export function createCapturePermissions({ platform, state, grant }: Outside) {
  const { name, capture, openers } = platform;
  const mediaStatus = (input: PromptedInput) => readMediaStatus(name, input, capture.access);

  return {
    mediaStatus,

    async capturePreflightFor({ mic, webcam }: Partial<WantedInputs> = {}) {
      const found = await runCapturePreflight(
        {
          platform: name,
          readAccess: () => ({
            screen: grant.screenAccess(),
            microphone: mediaStatus('microphone'),
            camera: mediaStatus('camera'),
          }),
          askForAccess: capture.askForAccess,
          probeScreen: () => {
            const probe = probeScreenAccess({ platform: name, list: capture.sources });
            return promiseWithTimeout(probe, PROBE_LIMIT_MS, 'timeout').catch(() => ({ ok: false, reason: 'timeout' }));
          },
        },
        { mic: mic === true, webcam: webcam === true },
      );
      writeRecorderLog(console, 'preflight', {
        result: found.action,
        screen: found.reportedScreen,
        microphone: found.reportedMicrophone,
        camera: found.reportedCamera,
        probe: found.probe,
      });
      return found;
    },

    openSettings: (input: CaptureInput) =>
      openMacSettings(SETTINGS_URLS[input], {
        platform: name,
        openAddress: openers.openAddress,
        async runOpen(address) {
          const { status } = await runProgram('open', [address], { limitMs: 5000, expected: 'any' });
          if (status !== 0) throw new Error(`The command "open" ended with ${status}.`);
        },
      }),

    /** Whether one of Tavlo's pages may use what it asks for. */
    pageMayUse: (permission: PagePermission) =>
      mayUse(
        {
          platform: name,
          read: capture.access,
          askForAccess: capture.askForAccess,
          displayIsGranted: () => Boolean(state.captureGrant),
        },
        permission,
      ),
  };
}
