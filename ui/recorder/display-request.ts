import type { DisplayRequest } from './display-capture';
import { listMediaDevices } from './microphone';

const SOUND_LIMIT_MS = 3000;

/** Every kind of improvement for voices would spoil music. */
const AS_IT_IS = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };

/**
 * Asks for the display that the main process has granted. Where the system sound does not come with the picture it
 * lies on an input device of its own, whose name the main process tells.
 */
export function createDisplayRequest(systemSoundDevice = ''): DisplayRequest {
  const devices = navigator.mediaDevices;

  async function openSystemSound(): Promise<MediaStream | null> {
    const found = (await listMediaDevices()).find((device) => isSystemSound(device, systemSoundDevice));
    if (!found) return null;
    const audio = { ...AS_IT_IS, channelCount: 2, deviceId: { exact: found.deviceId } };
    return devices.getUserMedia({ audio }).catch(() => null);
  }

  return async ({ video, audio }) => {
    if (!audio || !systemSoundDevice) return devices.getDisplayMedia({ video, audio });
    const opening = openSystemSound();
    const late = new Promise<null>((resolve) => setTimeout(() => resolve(null), SOUND_LIMIT_MS));
    const [display, sound] = await Promise.allSettled([
      devices.getDisplayMedia({ video, audio: false }),
      Promise.race([opening, late]),
    ]);
    const soundTracks = (sound.status === 'fulfilled' && sound.value?.getTracks()) || [];
    if (display.status === 'rejected' || soundTracks.length === 0) {
      void opening.then((stream) => {
        for (const track of stream?.getTracks() ?? []) track.stop();
      });
    }
    if (display.status === 'rejected') throw display.reason;
    for (const track of soundTracks) display.value.addTrack(track);
    return display.value;
  };
}

/** The system sound must never pass for a microphone. */
export const isSystemSound = ({ kind, label }: Pick<MediaDeviceInfo, 'kind' | 'label'>, name: string) =>
  name !== '' && kind === 'audioinput' && label.includes(name);
