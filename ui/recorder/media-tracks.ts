/** The tracks that devices deliver: their end, and letting go of them. */

type Unsubscribe = () => void;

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

export function watchDeviceChanges(changed: () => void): Unsubscribe {
  const devices = globalThis.navigator?.mediaDevices;
  devices?.addEventListener('devicechange', changed);
  return () => devices?.removeEventListener('devicechange', changed);
}

/** Every track of a take, so that none stays open after it. */
export function createHeldTracks() {
  let tracks = new Set<MediaStreamTrack>();
  return {
    hold(stream: MediaStream | null | undefined) {
      for (const track of stream?.getTracks() ?? []) tracks.add(track);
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
    stopAll() {
      for (const track of tracks) track.stop();
      tracks.clear();
    },
  };
}
