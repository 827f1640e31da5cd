import { isTrackLive, listMediaDevices, nextDevices, stopTracks } from './media-tracks';

/** Turns off all processing, which is made for voices and would spoil music. */
const AS_IT_IS = { echoCancellation: false, noiseSuppression: false, autoGainControl: false, channelCount: 2 };

/** Whether an input device is the system sound, or one that is named after it. Neither may be used as a microphone. */
export const isSystemSound = ({ kind, label }: Pick<MediaDeviceInfo, 'kind' | 'label'>, name: string) =>
  name !== '' && kind === 'audioinput' && label.includes(name);

type Follower = {
  isWanted: () => boolean;
  onTrack: (track: MediaStreamTrack) => void;
  /** Called when there is no system sound any more. */
  onLost: () => void;
};

/**
 * Opens the system sound on systems where it has input devices of its own, whose name comes from the main process.
 * There are several while a call plays on other speakers than the rest, and they come and go with the speakers. On a
 * busy computer the browser finds them late, so this looks for them until they are no longer wanted.
 */
export async function followSystemSound(deviceName: string, { isWanted, onTrack, onLost }: Follower): Promise<void> {
  const open = new Map<string, MediaStreamTrack>();
  for (let devices = await listMediaDevices(); isWanted(); devices = await nextDevices()) {
    const found = devices.filter(({ kind, label }) => kind === 'audioinput' && label === deviceName);
    for (const [id, track] of open) {
      if (isTrackLive(track) && found.some(({ deviceId }) => deviceId === id)) continue;
      // The track itself may continue with another device.
      track.stop();
      open.delete(id);
      if (open.size === 0) onLost();
    }
    for (const { deviceId } of found.filter((device) => !open.has(device.deviceId))) {
      const audio = { ...AS_IT_IS, deviceId: { exact: deviceId } };
      const stream = await navigator.mediaDevices.getUserMedia({ audio }).catch(() => null);
      const track = stream?.getAudioTracks().find(isTrackLive);
      if (!track || !isWanted()) {
        stopTracks(stream);
        continue;
      }
      open.set(deviceId, track);
      onTrack(track);
    }
  }
}
