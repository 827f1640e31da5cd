import { isLive, stopTracks } from './media-tracks';
import { nextFrame } from './start-steps';

const PICTURE_WAIT_MS = 4000;

/** Opens a camera and waits until it delivers a picture; none when it cannot be had. */
export async function openCameraPreview(deviceId = ''): Promise<MediaStream | null> {
  const video = deviceId ? { deviceId: { exact: deviceId } } : true;
  const stream = await navigator.mediaDevices.getUserMedia({ video }).catch(() => null);
  if (!stream?.getVideoTracks().some(isLive)) {
    stopTracks(stream);
    return null;
  }
  const element = document.createElement('video');
  element.muted = true;
  element.playsInline = true;
  element.srcObject = stream;
  void element.play().catch(() => {});
  const deadline = Date.now() + PICTURE_WAIT_MS;
  while (!element.videoWidth && Date.now() < deadline) await nextFrame();
  element.srcObject = null;
  return stream;
}
