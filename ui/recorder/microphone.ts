import { listMediaDevices, liveAudioTrack } from './media-tracks';

/** Chooses the microphone to open, and describes it for the log. */

type DeviceList = readonly Pick<MediaDeviceInfo, 'kind' | 'deviceId' | 'groupId' | 'label'>[];
export type ListDevices = () => Promise<DeviceList>;
export type AudioConstraints = MediaTrackConstraints | boolean;
export type OpenMicrophone = (constraints: { audio: AudioConstraints }) => Promise<MediaStream>;

const BLUETOOTH = /bluetooth|hands-?free|galaxy buds|\b(?:airpods|headset|hfp|a2dp)\b|\b(?:wh-1000|bose |beats )/i;

export const isBluetoothInput = (label = '') => BLUETOOTH.test(label);

/**
 * The browser's gain control is used although it makes the first words too loud, which `createFirstWordsLimiter`
 * corrects. Without it, quiet microphones would stay quiet.
 */
export function micConstraints(deviceId?: string, noiseSuppression = true): MediaTrackConstraints {
  return {
    noiseSuppression,
    echoCancellation: noiseSuppression,
    autoGainControl: noiseSuppression,
    ...(deviceId && { deviceId: { exact: deviceId } }),
  };
}

/** Headsets come last: while the microphone of one is open, it plays sound only in the quality of a telephone. */
function pickDefaultMic(devices: DeviceList, preferredId = ''): string {
  const inputs = devices.filter(({ kind, deviceId }) => kind === 'audioinput' && deviceId);
  const chosen =
    inputs.find(({ deviceId }) => deviceId === preferredId) ??
    inputs.find(({ label }) => !isBluetoothInput(label)) ??
    inputs[0];
  return chosen?.deviceId ?? '';
}

/**
 * Opens the wanted microphone, or else any other. Returns null if none opens, because a capture without a microphone is
 * better than no capture.
 */
export async function openMicWithFallback(
  open: OpenMicrophone,
  constraints: AudioConstraints,
  list: ListDevices = listMediaDevices,
): Promise<MediaStream | null> {
  if (constraints === false) return null;
  const attempt = (audio: AudioConstraints) => open({ audio }).catch(() => null);
  const wanted = await attempt(constraints);
  if (wanted || constraints === true) return wanted;

  const { deviceId: _, ...rest } = constraints;
  const anyDevice = Object.keys(rest).length > 0 ? rest : true;
  const deviceId = pickDefaultMic(await list());
  if (!deviceId) return attempt(anyDevice);
  return (await attempt({ ...rest, deviceId: { exact: deviceId } })) ?? attempt(anyDevice);
}

type MicDescription = {
  deviceId: string;
  label: string;
  bluetooth: boolean;
  sampleRate: number;
  latency: number;
  /** How many other devices are part of the same hardware. */
  groupMates: number;
  inputs: number;
};

function describeMicTrack(track: MediaStreamTrack | null | undefined, devices: DeviceList): MicDescription | null {
  if (!track) return null;
  const { deviceId = '', sampleRate, latency } = track.getSettings() as MediaTrackSettings & { latency?: number };
  const own = devices.find((device) => device.kind === 'audioinput' && device.deviceId === deviceId);
  const label = track.label || own?.label || '';
  const isMate = (device: DeviceList[number]) => device.groupId === own?.groupId && device.deviceId !== deviceId;
  return {
    deviceId,
    label,
    bluetooth: isBluetoothInput(label),
    sampleRate: Number(sampleRate) || 0,
    latency: Number(latency) || 0,
    groupMates: own?.groupId ? devices.filter(isMate).length : 0,
    inputs: devices.filter(({ kind }) => kind === 'audioinput').length,
  };
}

export async function describeStreamMic(stream: MediaStream | null | undefined, list: ListDevices) {
  const track = liveAudioTrack(stream);
  return track ? describeMicTrack(track, await list()) : null;
}
