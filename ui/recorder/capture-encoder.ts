import { type Block, matroskaHead, matroskaPieces, PICTURE, SOUND } from '../../capture/running/matroska';
import { createHearing } from './hearing';
import { SOUND_RATE, type SoundPiece } from './sound-timeline';
import { encodeSound, openPictureEncoder, openSoundEncoder, type PictureFormat } from './warm-encoders';

/** A crash takes no more with it than what came since the last piece. */
const PIECE_EVERY_MS = 500;
/** Players jump from one to the next. */
const KEY_PICTURE_EVERY_MS = 5000;
/** A computer that is too slow leaves pictures out instead of filling its memory. */
const MOST_PICTURES_WAITING = 8;
const SOUND_ALONE = 'audio/webm;codecs=opus';

export type CaptureEncoder = Awaited<ReturnType<typeof createCaptureEncoder>>;

type CaptureEncoderOptions = {
  /** Null for sound alone. */
  picture: PictureFormat | null;
  audioBitsPerSecond: number;
  /** An encoder has given up, and what it has written so far is all there will be. */
  onError: (error: unknown) => void;
  onPiece: (piece: Uint8Array) => void;
  /** Until then everything is kept. */
  canWrite: () => boolean;
  /** Called with the sound as it is recorded. */
  onSound?: (part: Float32Array[]) => void;
};

/** Time that belongs to the capture. A pause ends a stretch; the next one goes on at its `startMs` of recorded time. */
type Stretch = { from: number; to: number; startMs: number; hasPicture: boolean };

/**
 * Encodes a capture and hands it over as a file in pieces. Pictures and sounds have their place by the time at which
 * they were taken, on the clock of `performance.now`, whatever happened to them on their way.
 */
export async function createCaptureEncoder(options: CaptureEncoderOptions) {
  const { picture, onError, onPiece, canWrite } = options;
  let blocks: Block[] = [];
  let hasHead = false;

  function keep(track: Block['track'], chunk: EncodedVideoChunk | EncodedAudioChunk) {
    const data = new Uint8Array(chunk.byteLength);
    chunk.copyTo(data);
    blocks.push({ track, atMs: chunk.timestamp / 1000, isKey: chunk.type === 'key', data });
  }

  /** Sound comes later than pictures, and a file tells everything in its order. */
  function write(untilMs = blocks.findLast(({ track }) => track === SOUND)?.atMs ?? 0) {
    const ready = blocks.filter(({ atMs }) => atMs <= untilMs).sort((a, b) => a.atMs - b.atMs);
    if (ready.length === 0 || !canWrite()) return;
    blocks = blocks.filter(({ atMs }) => atMs > untilMs);
    if (!hasHead) onPiece(matroskaHead(pictures?.track ?? null, sounds.config));
    hasHead = true;
    for (const piece of matroskaPieces(ready)) onPiece(piece);
  }

  const pictures = picture && (await openPictureEncoder(picture, onError, (chunk) => keep(PICTURE, chunk)));
  const sounds = await openSoundEncoder(options.audioBitsPerSecond, onError, (chunk) => keep(SOUND, chunk));
  const encoders = [...(pictures ? [pictures.encoder] : []), sounds.encoder];

  // --- Time ---------------------------------------------------------------------------------------------------------

  const stretches: Stretch[] = [];
  const current = () => stretches.findLast(({ to }) => to === Number.POSITIVE_INFINITY);

  function startStretch(from: number) {
    const before = stretches.at(-1);
    const startMs = before ? before.startMs + before.to - before.from : 0;
    stretches.push({ from, to: Number.POSITIVE_INFINITY, startMs, hasPicture: false });
  }

  function endStretch(to: number) {
    const stretch = current();
    if (stretch) stretch.to = to;
  }

  /** The parts of a sound that belong to the capture. */
  function recorded({ atMs, planes }: SoundPiece): Float32Array[][] {
    const frameAt = (time: number) => Math.max(0, Math.round(((time - atMs) * SOUND_RATE) / 1000));
    return stretches.map(({ from, to }) => planes.map((plane) => plane.subarray(frameAt(from), frameAt(to))));
  }

  // --- Sound --------------------------------------------------------------------------------------------------------

  let soundFrames = 0;
  const hearing = createHearing((piece) => {
    for (const part of recorded(piece)) {
      encodeSound(sounds.encoder, part, (soundFrames * 1000) / SOUND_RATE);
      options.onSound?.(part);
      soundFrames += part[0]?.length ?? 0;
    }
  });

  // --- Pictures -----------------------------------------------------------------------------------------------------

  let lastPictureMs = -1;
  let lastKeyMs = Number.NEGATIVE_INFINITY;

  /** The first picture of a stretch stands for the moment before it as well. */
  function addPicture(frame: VideoFrame, takenAt: number) {
    const stretch = current();
    const encoder = pictures?.encoder;
    if (!stretch || !encoder || encoder.state !== 'configured' || encoder.encodeQueueSize > MOST_PICTURES_WAITING)
      return;
    const passed = stretch.hasPicture ? takenAt - stretch.from : 0;
    stretch.hasPicture = true;
    const atMs = Math.max(lastPictureMs + 1, stretch.startMs + passed);
    lastPictureMs = atMs;
    const keyFrame = atMs - lastKeyMs >= KEY_PICTURE_EVERY_MS;
    if (keyFrame) lastKeyMs = atMs;
    const timed = new VideoFrame(frame, { timestamp: Math.round(atMs * 1000) });
    encoder.encode(timed, { keyFrame });
    timed.close();
  }

  const timer = setInterval(write, PIECE_EVERY_MS);

  function close() {
    clearInterval(timer);
    hearing.close();
    for (const encoder of encoders) if (encoder.state !== 'closed') encoder.close();
  }

  return {
    mime: pictures?.mime ?? SOUND_ALONE,
    listen: hearing.listen,
    recorded,
    addPicture,
    close,

    begin: startStretch,
    pause: endStretch,
    resume(at: number) {
      if (!current()) startStretch(at);
    },

    /** Settles when everything up to this moment has been handed over. */
    async end(at: number) {
      endStretch(at);
      await hearing.finish(at);
      await Promise.allSettled(encoders.map((encoder) => encoder.flush()));
      write(Number.POSITIVE_INFINITY);
      close();
    },
  };
}
