/**
 * Decides how often live captions are updated, and when a phrase is settled. Captions may only lag behind the speakers
 * by a limited time, however long a meeting lasts. The transcript of the whole recording covers what they skip.
 */

import * as litePipeline from '../core/lite-pipeline';

type Environment = Record<string, string | undefined>;

type BoundedLag = {
  /** If this is off, all audio is transcribed, however late. */
  enabled: boolean;
  /** How much audio is kept in addition to one window while a transcriber starts. */
  pendingCapMs: number;
  commitMs: number;
  speechTailMs: number;
  /** Whether steps are short to limit the lag, rather than set by the lite pipeline. */
  fastStreamTiming: boolean;
};

export type StreamTiming = {
  /** The longest time until a window of audio is transcribed again. */
  stepMs: number;
  /** The longest window. */
  windowMs: number;
  /** How much audio a transcriber keeps from its previous step. */
  keepMs: number;
  /** A phrase is settled once it hasn't changed for `commitMs` and the speaker has been silent for `speechTailMs`. */
  commitMs: number;
  speechTailMs: number;
};

const isOff = (value = '') => ['0', 'false', 'off'].includes(value.trim().toLowerCase());

function positive(value: string | undefined, otherwise: number): number {
  const number = Number(value);
  return number > 0 && Number.isFinite(number) ? number : otherwise;
}

export function boundedLag(environment: Environment = process.env): BoundedLag {
  const enabled = !isOff(environment.TAVLO_LIVE_BOUNDED_LAG);
  return {
    enabled,
    pendingCapMs: Math.max(400, Number(environment.TAVLO_LIVE_PENDING_CAP_MS) || 1500),
    commitMs: positive(environment.TAVLO_STREAM_COMMIT_MS, enabled ? 700 : 850),
    speechTailMs: positive(environment.TAVLO_STREAM_SPEECH_TAIL_MS, enabled ? 650 : 320),
    fastStreamTiming: enabled && !litePipeline.liveStreamTiming(environment),
  };
}

export function streamTiming(environment: Environment = process.env): StreamTiming {
  const { enabled, commitMs, speechTailMs } = boundedLag(environment);
  const lite = litePipeline.liveStreamTiming(environment);
  return {
    stepMs: positive(environment.TAVLO_STREAM_STEP_MS, lite?.stepMs ?? (enabled ? 500 : 250)),
    windowMs: lite?.lengthMs ?? positive(environment.TAVLO_STREAM_LENGTH_MS, enabled ? 3500 : 2000),
    keepMs: lite?.keepMs ?? positive(environment.TAVLO_STREAM_KEEP_MS, enabled ? 800 : 200),
    commitMs,
    speechTailMs,
  };
}
