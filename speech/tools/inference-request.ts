import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { request } from 'node:http';
import { Readable } from 'node:stream';
import { text as textOf } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { sameUserRequestOptions } from '../../platform/own-connection';
import { pcmDurationMs } from '../pcm';
import type { TranscriptSegment } from '../transcript-segment';

/**
 * Live captions use the first guess instead of the best of several. A draft is transcribed again a moment later, so it
 * may be even less exact.
 */
export type HowLive = boolean | 'draft';

type InferenceRequest = {
  port: number;
  path: string;
  key: string;
  /** A WAV file, as its path or its bytes. */
  audio: string | Uint8Array;
  live: HowLive;
  /** The server only answers at the end, so this must be long enough for the whole audio. */
  silenceLimitMs: number;
  signal?: AbortSignal;
};

const COMMON_FIELDS = {
  temperature: '0.0',
  response_format: 'verbose_json',
  // Ignore the text of the last request and of the last half minute. Otherwise, a sentence that was misheard once may
  // repeat itself for the rest of the recording.
  no_context: 'true',
  max_context: '0',
  // Long segments are split, and without this, also inside a word or before its full stop.
  split_on_word: 'true',
  // Without this, the server processes the first half minute twice, only to guess the language.
  no_language_probabilities: 'true',
};
const BATCH_FIELDS = { ...COMMON_FIELDS, temperature_inc: '0.2' };
const LIVE_FIELDS = { ...COMMON_FIELDS, temperature_inc: '0.0', beam_size: '1', best_of: '1' };

/** The model has room for 30 s of audio, but captions only have a few. With half the room, they take half the time. */
const SHORT_FIELDS = { audio_ctx: '768' };
const SHORT_AUDIO_MS = 12_000;

/** Sends audio to a whisper server and returns the recognised segments. */
export async function postInference({ audio, live, ...server }: InferenceRequest): Promise<TranscriptSegment[]> {
  const { status, content } = await post(await formOf(audio, fieldsFor(audio, live)), server);
  if (status < 200 || status > 299) throw new Error(`Tavlo-Transcribe inference failed (${status})`);
  return parseAnswer(content);
}

function fieldsFor(audio: InferenceRequest['audio'], live: HowLive): Record<string, string> {
  if (!live) return BATCH_FIELDS;
  const isShort = live === 'draft' && typeof audio !== 'string' && pcmDurationMs(audio) <= SHORT_AUDIO_MS;
  return isShort ? { ...LIVE_FIELDS, ...SHORT_FIELDS } : LIVE_FIELDS;
}

type Form = { headers: Record<string, string | number>; body: () => AsyncGenerator<Uint8Array> };

/** Encodes the fields and the audio as form data, like a web page does. */
async function formOf(audio: InferenceRequest['audio'], fields: Record<string, string>): Promise<Form> {
  const boundary = `----murri${randomUUID()}`;
  const part = (name: string, more = '') =>
    `--${boundary}\r\nContent-Disposition: form-data; name="${name}"${more}\r\n`;
  const texts = Object.entries(fields).map(([name, value]) => `${part(name)}\r\n${value}\r\n`);
  const fileHead = `${part('file', '; filename="audio.wav"')}Content-Type: audio/wav\r\n\r\n`;
  const head = Buffer.from(texts.join('') + fileHead);
  const tail = Buffer.from(`\r\n--${boundary}--\r\n`);
  const isPath = typeof audio === 'string';
  const audioBytes = isPath ? (await stat(audio)).size : audio.length;
  return {
    headers: {
      'Content-Type': `multipart/form-data; boundary=${boundary}`,
      'Content-Length': head.length + audioBytes + tail.length,
    },
    async *body() {
      yield head;
      if (isPath) yield* createReadStream(audio);
      else yield audio;
      yield tail;
    },
  };
}

function post(
  { headers, body }: Form,
  { port, path, key, silenceLimitMs, signal }: Omit<InferenceRequest, 'audio' | 'live'>,
) {
  return new Promise<{ status: number; content: string }>((resolve, reject) => {
    const target = {
      ...sameUserRequestOptions(port),
      path,
      method: 'POST',
      headers: { ...headers, Authorization: key },
    };
    const sending = request({ ...target, timeout: silenceLimitMs, signal }, (response) => {
      textOf(response).then((content) => resolve({ status: response.statusCode ?? 0, content }), reject);
    });
    sending.on('timeout', () => sending.destroy(new Error('Tavlo-Transcribe request timed out')));
    sending.on('error', reject);
    pipeline(Readable.from(body()), sending).catch(reject);
  });
}

type Payload = Row[] | { segments?: Row[]; transcription?: Row[] } | null;
/** Times are in seconds, or in hundredths of a second under their older names. */
type Row = { start?: number; end?: number; t0?: number; t1?: number; text?: string };

export function parseAnswer(content: string): TranscriptSegment[] {
  const rows = payloadsOf(content.trim()).flatMap((payload) =>
    Array.isArray(payload) ? payload : (payload?.segments ?? payload?.transcription ?? []),
  );
  return rows.flatMap(({ start, end, t0 = 0, t1 = 0, text = '' }) => {
    const words = text.trim();
    if (!words) return [];
    return [
      { startMs: Math.round((start ?? t0 / 100) * 1000), endMs: Math.round((end ?? t1 / 100) * 1000), text: words },
    ];
  });
}

/** Parses a single JSON value, one in each line, or several in a row. An incomplete value at the end is ignored. */
function payloadsOf(content: string): Payload[] {
  const read = (text: string): Payload[] => {
    try {
      return [JSON.parse(text)];
    } catch {
      return [];
    }
  };
  const whole = read(content);
  if (whole.length) return whole;
  const lines = content.split('\n').flatMap(read);
  return lines.length ? lines : (content.match(/\{[\s\S]*?\}(?=\s*(?:\{|$))/g) ?? []).flatMap(read);
}
