/**
 * Reads what a track delivers, piece by piece. Each comes with the time of its capture, on the clock of
 * `performance.now`.
 */

type Piece = VideoFrame | AudioData;
type Processor = new (init: { track: MediaStreamTrack; maxBufferSize: number }) => { readable: ReadableStream<Piece> };

/** If a time differs from the page's clock by more than this, it comes from another clock. */
const SAME_CLOCK_MS = 5000;

type TrackReader<Kind extends Piece> = {
  track: MediaStreamTrack;
  /** How many pieces may wait while the page is busy. If there are more, the oldest ones are dropped. */
  waiting: number;
  /** Receives each piece, and has to close it. */
  take: (piece: Kind, takenAt: number) => void;
  /** Called when the track delivers nothing any more. */
  ended?: () => void;
};

export function readTrack<Kind extends Piece>({ track, waiting, take, ended }: TrackReader<Kind>): () => void {
  const { MediaStreamTrackProcessor } = globalThis as unknown as { MediaStreamTrackProcessor: Processor };
  const reader = new MediaStreamTrackProcessor({ track, maxBufferSize: waiting }).readable.getReader();
  // Sounds have times on the page's clock, frames on the computer's. The piece that arrived fastest shows the
  // difference.
  let apart = Number.POSITIVE_INFINITY;
  let isOver = false;

  async function read() {
    for (;;) {
      const { value, done } = await reader.read();
      if (done) return;
      // The piece was already on its way when reading was stopped.
      if (isOver) return value.close();
      const time = value.timestamp / 1000;
      apart = Math.min(apart, performance.now() - time);
      take(value as Kind, Math.abs(apart) < SAME_CLOCK_MS ? time : time + apart);
    }
  }
  read()
    .catch((error) => console.warn('tavlo: a track cannot be read any more', error))
    .finally(ended);
  return () => {
    isOver = true;
    void reader.cancel().catch(() => {});
  };
}
