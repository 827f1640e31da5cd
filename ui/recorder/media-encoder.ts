/** Which container and codecs the engine's media encoder writes. */

export type RecorderContainer = 'mp4' | 'webm';
type Encoder = typeof MediaRecorder;

const VIDEO_TYPES: Record<RecorderContainer, string[]> = {
  webm: ['video/webm;codecs=vp9,opus', 'video/webm;codecs=vp8,opus', 'video/webm'],
  mp4: ['video/mp4;codecs=avc1.42E01E,mp4a.40.2', 'video/mp4;codecs=avc1,mp4a.40.2', 'video/mp4'],
};
const AUDIO_TYPES = ['audio/webm;codecs=opus', 'audio/webm'];

const firstSupported = (types: string[], encoder: Encoder) => types.find((type) => encoder.isTypeSupported(type)) ?? '';

/** The best type for a container, else for the other one; empty when the engine names none. */
export function pickVideoMime(container: RecorderContainer, encoder: Encoder = MediaRecorder): string {
  const other = container === 'mp4' ? 'webm' : 'mp4';
  return firstSupported([...VIDEO_TYPES[container], ...VIDEO_TYPES[other]], encoder);
}

export const pickAudioMime = (encoder: Encoder = MediaRecorder) => firstSupported(AUDIO_TYPES, encoder);

export type CreatedRecorder = {
  recorder: MediaRecorder;
  /** The type that it really writes. */
  mime: string;
  /** MP4 was asked for, and WebM it is. */
  fellBack: boolean;
};

export function createRecorder(
  stream: MediaStream,
  container: RecorderContainer = 'mp4',
  options: MediaRecorderOptions = {},
  encoder: Encoder = MediaRecorder,
): CreatedRecorder {
  const preferred = pickVideoMime(container, encoder);
  // An empty type leaves the choice to the engine.
  const types = [preferred, ...(container === 'mp4' ? [pickVideoMime('webm', encoder)] : []), ''];
  for (const mimeType of types) {
    if (mimeType && !encoder.isTypeSupported(mimeType)) continue;
    try {
      const recorder = new encoder(stream, mimeType ? { mimeType, ...options } : options);
      const mime = recorder.mimeType || preferred || 'video/webm';
      return { recorder, mime, fellBack: container === 'mp4' && mime.includes('webm') };
    } catch {
      // The next type may do.
    }
  }
  throw new Error('Could not start the recorder.');
}

const LOOK_EVERY_MS = 50;
const FIRST_OUTPUT_LIMIT_MS = 5000;
/** It keeps a picture until the next one is there. */
const SECOND_PICTURE_MS = 60;
const QUIET_MS = 150;
const QUIET_LIMIT_MS = 3000;
const STOP_LIMIT_MS = 3000;

/** The head of the file can come ahead of everything else. */
const HEAD_BYTES = 512;

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function lookUntil(recorder: MediaRecorder, isDone: () => boolean, limitMs: number) {
  const end = performance.now() + limitMs;
  while (recorder.state !== 'inactive' && !isDone() && performance.now() < end) {
    recorder.requestData();
    await wait(LOOK_EVERY_MS);
  }
}

/**
 * Starts the encoder and waits until it has finished its first picture. That one takes it a second or more on a busy
 * computer, and whatever else comes meanwhile it leaves out. Pausing it for that time would shift picture against sound,
 * so the recording begins with it. Answers its length in milliseconds.
 */
export async function startEncoder(
  recorder: MediaRecorder,
  sliceMs: number,
  paint: () => Promise<unknown>,
  writtenBytes: () => number,
): Promise<number> {
  try {
    recorder.start(sliceMs);
  } catch {
    throw new Error('Could not start the recorder.');
  }
  const start = performance.now();
  await paint();
  await wait(SECOND_PICTURE_MS);
  await paint();
  await lookUntil(recorder, () => writtenBytes() >= HEAD_BYTES, FIRST_OUTPUT_LIMIT_MS);
  return performance.now() - start;
}

/**
 * Ends the encoder with everything that it was given. By itself it throws away at its stop what it is still working on:
 * the last moment of every take, and the whole of a short one.
 */
export async function stopEncoder(recorder: MediaRecorder, writtenBytes: () => number) {
  if (writtenBytes() < HEAD_BYTES) {
    // Paused it would get no sound, without which it gives nothing away.
    if (recorder.state === 'paused') recorder.resume();
    await lookUntil(recorder, () => writtenBytes() >= HEAD_BYTES, FIRST_OUTPUT_LIMIT_MS);
  }
  if (recorder.state === 'recording') recorder.pause();
  let last = { bytes: writtenBytes(), at: performance.now() };
  const isQuiet = () => {
    if (writtenBytes() !== last.bytes) last = { bytes: writtenBytes(), at: performance.now() };
    return performance.now() - last.at >= QUIET_MS;
  };
  await lookUntil(recorder, isQuiet, QUIET_LIMIT_MS);

  if (recorder.state === 'inactive') return;
  const stopped = new Promise((resolve) => recorder.addEventListener('stop', resolve, { once: true }));
  recorder.stop();
  await Promise.race([stopped, wait(STOP_LIMIT_MS)]);
}
