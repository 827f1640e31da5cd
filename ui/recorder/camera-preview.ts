import { isTrackLive, stopTracks } from './media-tracks';

const PICTURE_WAIT_MS = 4000;
const LONGEST_BETWEEN_LOOKS_MS = 250;

/** Resolves with the next displayed frame, or after a moment, because a hidden window may not display any. */
function nextFrame(): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(done, LONGEST_BETWEEN_LOOKS_MS);
    const frame = requestAnimationFrame(done);
    function done() {
      clearTimeout(timer);
      cancelAnimationFrame(frame);
      resolve();
    }
  });
}

/** Opens a camera and waits until it delivers a picture. Returns null if it can't be opened. */
export async function openCameraPreview(deviceId = ''): Promise<MediaStream | null> {
  const video = deviceId ? { deviceId: { exact: deviceId } } : true;
  const stream = await navigator.mediaDevices.getUserMedia({ video }).catch(() => null);
  if (!stream?.getVideoTracks().some(isTrackLive)) {
    stopTracks(stream);
    return null;
  }
  const element = document.createElement('video');
  element.muted = true;
  element.playsInline = true;
  element.srcObject = stream;
  void element.play().catch(() => {});
  const deadline = performance.now() + PICTURE_WAIT_MS;
  while (!element.videoWidth && performance.now() < deadline) await nextFrame();
  element.srcObject = null;
  return stream;
}
