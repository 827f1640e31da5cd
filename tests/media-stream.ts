/** Media streams and tracks for tests, like those that the interface gets from a browser. */

type TrackFacts = { kind?: 'audio' | 'video'; deviceId?: string; muted?: boolean };

export class TestTrack extends EventTarget {
  readonly kind: string;
  readonly label = 'Test';
  readyState: MediaStreamTrackState = 'live';
  muted: boolean;
  readonly #deviceId: string;

  constructor({ kind = 'audio', deviceId = 'one', muted = false }: TrackFacts = {}) {
    super();
    this.kind = kind;
    this.muted = muted;
    this.#deviceId = deviceId;
  }

  getSettings = () => ({ deviceId: this.#deviceId });

  /** As in a browser, stopping a track causes no event. */
  stop() {
    this.readyState = 'ended';
  }

  /** Simulates a device that ends the track itself. */
  end() {
    this.readyState = 'ended';
    this.dispatchEvent(new Event('ended'));
  }

  mute(muted: boolean) {
    this.muted = muted;
    this.dispatchEvent(new Event(muted ? 'mute' : 'unmute'));
  }

  /** For functions that expect a real track. */
  get asTrack() {
    return this as unknown as MediaStreamTrack;
  }
}

export function testStream(...tracks: TestTrack[]): MediaStream {
  const ofKind = (kind: string) => () => tracks.filter((track) => track.kind === kind);
  const stream = {
    getTracks: () => [...tracks],
    getAudioTracks: ofKind('audio'),
    getVideoTracks: ofKind('video'),
    removeTrack: (track: TestTrack) => tracks.splice(tracks.indexOf(track), 1),
  };
  return stream as unknown as MediaStream;
}
