/**
 * When live captions listen, and when a phrase is settled. Captions may trail the speakers only so far, however long a
 * meeting lasts: the transcription of the whole recording catches what they leave out.
 */

import * as litePipeline from '../core/lite-pipeline';

type Environment = Record<string, string | undefined>;

type BoundedLag = {
  /** Off, every piece of audio is heard, however late. */
  enabled: boolean;
  /** Audio that may wait; also what is kept beyond one window while a transcriber starts. */
  pendingCapMs: number;
  commitMs: number;
  speechTailMs: number;
  /** The steps are short because the lag is bounded, and not set by the lite tier. */
  fastStreamTiming: boolean;
};

export type StreamTiming = {
  /** How often a window of audio is heard anew, at the least. */
  stepMs: number;
  /** The longest window. */
  windowMs: number;
  /** What a transcriber keeps of its previous step. */
  keepMs: number;
  /** A phrase is settled once it has not changed for so long and the speaker has been quiet for the speech tail. */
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
