import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { resourcesFolder } from '../core/folders';

/** Whether the system's own speech recognition can listen along, and if not, why. */
type OsSpeechStatus = { available: boolean; reason: string };
type OsSpeechEvent = { type: 'partial' | 'final'; text: string };
type OsSpeech = { push: (audio: Uint8Array) => void; stop: () => void };

type Outside = { platform?: string; resourcesPath?: string };

const HELPERS: Partial<Record<string, { system: string; file: string }>> = {
  darwin: { system: 'macOS', file: 'tavlo-live-speech-mac' },
  win32: { system: 'Windows', file: 'tavlo-live-speech-win.exe' },
};
const NOT_ON_LINUX = 'On-device OS speech is not available on Linux. Use Tavlo stream captions.';

/** The system's own speech recognition, which needs a helper program. */
export function osLiveSpeech({ platform = process.platform, resourcesPath = resourcesFolder }: Outside = {}) {
  const helper = HELPERS[platform];
  const path = helper ? join(resourcesPath, helper.file) : '';
  const helperPath = () => (path && existsSync(path) ? path : '');
  return {
    helperPath,

    status(): OsSpeechStatus {
      if (!helper) return { available: false, reason: NOT_ON_LINUX };
      const missing = `${helper.system} live speech helper is not installed yet. Tavlo stream captions are still active.`;
      return helperPath() ? { available: true, reason: '' } : { available: false, reason: missing };
    },

    /** Null if nothing listens. No helper is started yet, because there is no protocol for talking to it. */
    tryStart(onEvent?: (event: OsSpeechEvent) => void): OsSpeech | null {
      return platform === 'win32' && onEvent && helperPath() ? { push: () => {}, stop: () => {} } : null;
    },
  };
}
