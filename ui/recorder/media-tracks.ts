import { DEFAULT_WAIT_MS } from '../../capture/recorder/recorder-open';
import { withTimeout } from '../../core/time-limit';

/** Devices and the tracks that they deliver: their end, and letting go of them. */

type Unsubscribe = () => void;

const ASK_EVERY_MS = 1000;

export function stopTracks(stream: MediaStream | null | undefined) {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

export const isLive = (track: MediaStreamTrack | null | undefined): track is MediaStreamTrack =>
  Boolean(track && track.readyState !== 'ended');

export const liveAudioTrack = (stream: MediaStream | null | undefined) => stream?.getAudioTracks().find(isLive);

/** Calls back when the track ends by itself; nobody is told of tracks that we stop. */
export function watchTrackEnd(track: MediaStreamTrack, ended: () => unknown): Unsubscribe {
  track.addEventListener('ended', ended);
  track.addEventListener('error', ended);
  return () => {
    track.removeEventListener('ended', ended);
    track.removeEventListener('error', ended);
  };
}

/** Ends one that delivers nothing any more, with all that follows when a track ends by itself. */
export function endTrack(track: MediaStreamTrack | undefined) {
  track?.stop();
  track?.dispatchEvent(new Event('ended'));
}

/** Microphones, cameras and speakers. There are none while the sound server hangs: the browser would wait for ever. */
export async function devicesHere(): Promise<MediaDeviceInfo[]> {
  const asked = globalThis.navigator?.mediaDevices?.enumerateDevices();
  return (asked && (await withTimeout(asked, DEFAULT_WAIT_MS).catch(() => null))) ?? [];
}

async function devicesInASecond(): Promise<MediaDeviceInfo[]> {
  await new Promise((resolve) => setTimeout(resolve, ASK_EVERY_MS));
  return devicesHere();
}

let nextLook: Promise<MediaDeviceInfo[]> | null = null;

/** The devices at the next look, which comes every second and is the same for everybody who waits. */
export function nextDevices(): Promise<MediaDeviceInfo[]> {
  nextLook ??= devicesInASecond().finally(() => {
    nextLook = null;
  });
  return nextLook;
}

/**
 * The browser hears of plugs by itself. What the sound server alone knows, such as a Bluetooth headset, it finds only
 * when it is asked for its devices.
 */
export function watchDeviceChanges(changed: () => void): Unsubscribe {
  const devices = globalThis.navigator?.mediaDevices;
  let isOver = false;
  const keepAsking = async () => {
    let known = '';
    while (!isOver) {
      const found = (await nextDevices()).map(({ deviceId }) => deviceId).join();
      // After a sound server that hung, the browser knows its devices from before, and tells of no change.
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

/** What a capture has opened. Once it is over, whatever opens late is closed at once. */
export function createHoldings() {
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
    /** Stops one that another has replaced. */
    drop(track: MediaStreamTrack | null | undefined) {
      if (!track) return;
      tracks.delete(track);
      track.stop();
    },
    forgetEnded() {
      tracks = new Set([...tracks].filter(isLive));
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

export type Holdings = ReturnType<typeof createHoldings>;
