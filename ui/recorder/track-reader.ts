/** What a track delivers, piece by piece, each with the time at which it was taken, on the clock of `performance.now`. */

type Piece = VideoFrame | AudioData;
type Processor = new (init: { track: MediaStreamTrack; maxBufferSize: number }) => { readable: ReadableStream<Piece> };

/** Times that are further from the page's clock than this go by another one. */
const SAME_CLOCK_MS = 5000;

type TrackReader<Kind extends Piece> = {
  track: MediaStreamTrack;
  /** How many pieces may wait while the page is busy; the oldest ones go first. */
  waiting: number;
  /** Whoever gets a piece closes it. */
  take: (piece: Kind, takenAt: number) => void;
  /** The track delivers nothing any more. */
  ended?: () => void;
};

export function readTrack<Kind extends Piece>({ track, waiting, take, ended }: TrackReader<Kind>): () => void {
  const { MediaStreamTrackProcessor } = globalThis as unknown as { MediaStreamTrackProcessor: Processor };
  const reader = new MediaStreamTrackProcessor({ track, maxBufferSize: waiting }).readable.getReader();
  // Sounds tell their time on the page's clock, pictures on the computer's. The quickest one shows how far apart they are.
  let apart = Number.POSITIVE_INFINITY;
  let isOver = false;

  async function read() {
    for (;;) {
      const { value, done } = await reader.read();
      if (done) return;
      // It was on its way when somebody has stopped reading.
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
