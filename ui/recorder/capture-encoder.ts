import { type Block, matroskaHead, matroskaPieces, PICTURE, SOUND } from '../../capture/running/matroska';
import { SOUND_RATE, type SoundPiece } from './sound-timeline';
import { createTrackMixer } from './track-mixer';
import { encodeSound, openPictureEncoder, openSoundEncoder, type PictureFormat } from './warm-encoders';

/** How often encoded data is handed over. A crash loses only what came after the last piece. */
const PIECE_EVERY_MS = 500;
/** The time between key frames, to which players can jump. */
const KEY_PICTURE_EVERY_MS = 5000;
/**
 * How many frames may wait for the encoder. Further ones are left out, so that a slow computer doesn't run out of
 * memory.
 */
const MOST_PICTURES_WAITING = 8;
const SOUND_ALONE = 'audio/webm;codecs=opus';

export type CaptureEncoder = Awaited<ReturnType<typeof createCaptureEncoder>>;

type CaptureEncoderOptions = {
  /** Null to record only sound. */
  picture: PictureFormat | null;
  audioBitsPerSecond: number;
  /** Called when an encoder has failed. It won't deliver anything more. */
  onError: (error: unknown) => void;
  onPiece: (piece: Uint8Array) => void;
  /** While this returns false, encoded data is kept in memory. */
  canWrite: () => boolean;
  /** Called with the sound as it is recorded. */
  onSound?: (part: Float32Array[]) => void;
};

/**
 * A stretch of time between two pauses. `from` and `to` are times on the clock of `performance.now`; `startMs` is where
 * the stretch begins in the recording.
 */
type Stretch = { from: number; to: number; startMs: number; hasPicture: boolean };

/**
 * Encodes a capture and hands over the file in pieces. Frames and sounds are placed by the time at which they were
 * captured, on the clock of `performance.now`, however late they arrive here.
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

  /**
   * Writes blocks in the order of their time. Sound arrives later than frames, so frames wait until it has caught up.
   */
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

  /** Returns the parts of a sound that belong to the recording, without what was captured during pauses. */
  function recorded({ atMs, planes }: SoundPiece): Float32Array[][] {
    const frameAt = (time: number) => Math.max(0, Math.round(((time - atMs) * SOUND_RATE) / 1000));
    return stretches.map(({ from, to }) => planes.map((plane) => plane.subarray(frameAt(from), frameAt(to))));
  }

  // --- Sound --------------------------------------------------------------------------------------------------------

  let soundFrames = 0;
  const hearing = createTrackMixer((piece) => {
    for (const part of recorded(piece)) {
      encodeSound(sounds.encoder, part, (soundFrames * 1000) / SOUND_RATE);
      options.onSound?.(part);
      soundFrames += part[0]?.length ?? 0;
    }
  });

  // --- Pictures -----------------------------------------------------------------------------------------------------

  let lastPictureMs = -1;
  let lastKeyMs = Number.NEGATIVE_INFINITY;

  /**
   * Encodes a frame. The first one after a start or a pause is placed at the very beginning of its stretch, so that no
   * time is without a picture.
   */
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

    /** Resolves when everything up to this moment has been handed over. */
    async end(at: number) {
      endStretch(at);
      await hearing.finish(at);
      await Promise.allSettled(encoders.map((encoder) => encoder.flush()));
      write(Number.POSITIVE_INFINITY);
      close();
    },
  };
}
