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
