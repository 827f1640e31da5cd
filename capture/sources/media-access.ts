import type { MediaAccess, PagePermission, PlatformName } from '../../platform';
import { isBlocked, type PromptedInput } from './preflight';

/**
 * Decides whether pages may use the camera and the microphone, and opens the system settings where the user allows
 * them.
 */

type MediaKinds = { video: boolean; audio: boolean };
type MediaReadings = Record<PromptedInput, MediaAccess>;

export function readMediaStatus(
  platform: PlatformName,
  input: PromptedInput,
  read: (input: PromptedInput) => MediaAccess,
): MediaAccess {
  if (platform === 'linux') return 'unknown';
  try {
    return read(input);
  } catch {
    return 'unknown';
  }
}

/**
 * Returns whether a request is for the camera or the microphone. If it names neither, it is for the microphone. Null if
 * it is for something else.
 */
function kindsFromPermission(permission: PagePermission): MediaKinds | null {
  if (!('camera' in permission)) return null;
  return { video: permission.camera, audio: permission.microphone || !permission.camera };
}

function mediaPermissionDecision(
  platform: PlatformName,
  { video, audio }: MediaKinds,
  { camera, microphone }: MediaReadings,
): 'allow' | 'deny' | { ask: PromptedInput } {
  if (platform === 'linux') return 'allow';
  if ((video && isBlocked(camera)) || (audio && isBlocked(microphone))) return 'deny';
  if (platform !== 'darwin') return 'allow';
  if (video && camera === 'not-determined') return { ask: 'camera' };
  return audio && microphone === 'not-determined' ? { ask: 'microphone' } : 'allow';
}

export type MediaOutside = {
  platform: PlatformName;
  read: (input: PromptedInput) => MediaAccess;
  askForAccess: (input: PromptedInput) => Promise<boolean>;
};

/** Answers a page's request. If the user hasn't decided yet, the system asks first. */
async function settleMediaPermission(
  { platform, read, askForAccess }: MediaOutside,
  kinds: MediaKinds,
): Promise<boolean> {
  const readings: MediaReadings = {
    camera: readMediaStatus(platform, 'camera', read),
    microphone: readMediaStatus(platform, 'microphone', read),
  };
  const decide = () => mediaPermissionDecision(platform, kinds, readings);
  // Camera and microphone are asked for one after the other.
  for (
    let decision = decide(), rounds = 0;
    typeof decision === 'object' && rounds < 2;
    decision = decide(), rounds += 1
  ) {
    const granted = await askForAccess(decision.ask).catch(() => false);
    readings[decision.ask] = granted ? 'granted' : 'denied';
  }
  return decide() === 'allow';
}

type PermissionOutside = MediaOutside & {
  /** Whether the user has chosen something to record. */
  displayIsGranted: () => boolean;
};

/**
 * Whether pages may use something: media if the system allows it, the granted display, protected media, and nothing
 * else.
 */
export async function mayUse(outside: PermissionOutside, permission: PagePermission): Promise<boolean> {
  const kinds = kindsFromPermission(permission);
  if (kinds) return settleMediaPermission(outside, kinds);
  if (permission.name === 'display-capture') return outside.displayIsGranted();
  return permission.name === 'mediaKeySystem';
}

// --- The privacy pages of the system's settings ---------------------------------------------------------------------

/** The old name of the settings page comes first. New systems know both names, old ones only this one. */
const settingsUrls = (anchor: string) =>
  ['com.apple.preference.security', 'com.apple.settings.PrivacySecurity.extension'].map(
    (pane) => `x-apple.systempreferences:${pane}?${anchor}`,
  );
export const screenSettingsUrls = settingsUrls('Privacy_ScreenCapture');
export const cameraSettingsUrls = settingsUrls('Privacy_Camera');
export const microphoneSettingsUrls = settingsUrls('Privacy_Microphone');

type SettingsOutside = {
  platform: PlatformName;
  openAddress: (address: string) => Promise<void>;
  /** The system's own command for opening things, with its time limit. */
  runOpen: (address: string) => Promise<void>;
};

/** Opens the first address that works, and returns whether one did. Only macOS has such pages. */
export async function openMacSettings(urls: string[], { platform, openAddress, runOpen }: SettingsOutside) {
  if (platform !== 'darwin') return false;
  for (const url of urls) {
    for (const open of [openAddress, runOpen]) {
      try {
        await open(url);
        return true;
      } catch {
        // The next way may work.
      }
    }
  }
  return false;
}
