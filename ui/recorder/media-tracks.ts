import { DEFAULT_WAIT_MS } from '../../capture/recorder/recorder-open';
import { withTimeout } from '../../core/time-limit';

/** Lists devices, notices when their tracks end, and releases them. */

type Unsubscribe = () => void;

const ASK_EVERY_MS = 1000;

export function stopTracks(stream: MediaStream | null | undefined) {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

export const isTrackLive = (track: MediaStreamTrack | null | undefined): track is MediaStreamTrack =>
  Boolean(track && track.readyState !== 'ended');

export const liveAudioTrack = (stream: MediaStream | null | undefined) => stream?.getAudioTracks().find(isTrackLive);

/** Calls back when the track ends by itself. Browsers don't report tracks that the page has stopped. */
export function watchTrackEnd(track: MediaStreamTrack, ended: () => unknown): Unsubscribe {
  track.addEventListener('ended', ended);
  track.addEventListener('error', ended);
  return () => {
    track.removeEventListener('ended', ended);
    track.removeEventListener('error', ended);
  };
}

/** Ends a track that delivers nothing any more, and tells its listeners as if it had ended by itself. */
export function endTrack(track: MediaStreamTrack | undefined) {
  track?.stop();
  track?.dispatchEvent(new Event('ended'));
}

/**
 * Returns the microphones, cameras and speakers. While the sound server hangs the list is empty, because the browser
 * would wait for it forever.
 */
export async function listMediaDevices(): Promise<MediaDeviceInfo[]> {
  const asked = globalThis.navigator?.mediaDevices?.enumerateDevices();
  return (asked && (await withTimeout(asked, DEFAULT_WAIT_MS).catch(() => null))) ?? [];
}

async function devicesInASecond(): Promise<MediaDeviceInfo[]> {
  await new Promise((resolve) => setTimeout(resolve, ASK_EVERY_MS));
  return listMediaDevices();
}

let nextLook: Promise<MediaDeviceInfo[]> | null = null;

/** Returns the devices in a second from now. Everybody who waits at the same time shares one request. */
export function nextDevices(): Promise<MediaDeviceInfo[]> {
  nextLook ??= devicesInASecond().finally(() => {
    nextLook = null;
  });
  return nextLook;
}

/**
 * Calls back when devices come or go. The browser notices when a device is plugged in, but finds those that only the
 * sound server knows, such as Bluetooth headsets, only when it is asked for its list.
 */
export function watchDeviceChanges(changed: () => void): Unsubscribe {
  const devices = globalThis.navigator?.mediaDevices;
  let isOver = false;
  const keepAsking = async () => {
    let known = '';
    while (!isOver) {
      const found = (await nextDevices()).map(({ deviceId }) => deviceId).join();
      // When the sound server works again after it hung, the browser finds the same devices as before and reports no
      // change.
      if (found && found !== known && !isOver) changed();
      known = found || known;
    }
  };
  devices?.addEventListener('devicechange', changed);
  void keepAsking();
  return () => {
    isOver = true;
    devices?.removeEventListener('devicechange', changed);
  };
}

/** Keeps everything that a capture has opened, and closes it at the end. What opens later is closed at once. */
export function createCaptureResources() {
  let tracks = new Set<MediaStreamTrack>();
  let ends: (() => void)[] = [];
  let isReleased = false;

  function run(end: () => void) {
    try {
      end();
    } catch (error) {
      console.warn('tavlo: a part of the recorder did not end', error);
    }
  }

  return {
    hold(stream: MediaStream | null | undefined) {
      if (isReleased) stopTracks(stream);
      else for (const track of stream?.getTracks() ?? []) tracks.add(track);
    },
    atEnd(end: () => void) {
      if (isReleased) run(end);
      else ends.push(end);
    },
    /** Stops a single track before the end, for example because another one has replaced it. */
    drop(track: MediaStreamTrack | null | undefined) {
      if (!track) return;
      tracks.delete(track);
      track.stop();
    },
    forgetEnded() {
      tracks = new Set([...tracks].filter(isTrackLive));
    },
    release() {
      isReleased = true;
      const latestFirst = ends.reverse();
      ends = [];
      for (const end of latestFirst) run(end);
      for (const track of tracks) track.stop();
      tracks.clear();
    },
  };
}

export type CaptureResources = ReturnType<typeof createCaptureResources>;
