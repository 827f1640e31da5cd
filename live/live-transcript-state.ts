/** What has been heard in a meeting while it is being recorded. Every change creates a new state. */

import { mergeWindows } from '../speech/merge-segments';
import { pcmDurationMs } from '../speech/pcm';
import { filterLiveTranscriptText, pcmHasSpeech } from '../speech/speech-filter';
import { segmentEndMs, type TranscriptSegment } from '../speech/transcript-segment';

export type LiveTranscriptState = {
  /** Settled, in order. */
  segments: readonly TranscriptSegment[];
  /** May still change. */
  partial: readonly TranscriptSegment[];
  /** The latest line. */
  caption: string;
  /** The settled caption lines, if captions come from a stream. */
  committedProse: string;
  /** The phrase that is being heard, if captions come from a stream. */
  phraseBest: string;
  failedWindows: number;
  failedOffsets: number[];
  lastError?: { code: string; message: string };
  /** For the checkpoint, window files and spilled audio. */
  workDir: string;
};

/** Lower than for recordings, because live audio is quieter than what people record on purpose. */
const LIVE_SPEECH_LEVEL = 28;
const LIVE_MIN_ENQUEUE_MS = 300;

type LoadCheckpoint = (workDir: string) => Partial<LiveTranscriptState> | null;

/** Continues from the checkpoint of an earlier lane with the same folder, if there is one. */
export function createSession(workDir: string, loadCheckpoint: LoadCheckpoint = () => null): LiveTranscriptState {
  return {
    segments: [],
    partial: [],
    caption: '',
    committedProse: '',
    phraseBest: '',
    failedWindows: 0,
    failedOffsets: [],
    ...loadCheckpoint(workDir),
    workDir,
  };
}

export const isSilentLive = (pcm: Uint8Array) => !pcmHasSpeech(pcm, LIVE_SPEECH_LEVEL);

/** Whether a piece of live audio is worth the recogniser's time. */
export const shouldEnqueueLivePcm = (pcm: Uint8Array) =>
  !isSilentLive(pcm) && pcmDurationMs(pcm) >= LIVE_MIN_ENQUEUE_MS;

/** Adds final text, which replaces open text from the same time. Clears the last error: captions work again. */
export function applyTranscriptResult(
  state: LiveTranscriptState,
  heard: readonly TranscriptSegment[],
): LiveTranscriptState {
  if (!heard.length) return state;
  const { lastError: _, ...withoutError } = state;
  const spoken = heard.map((segment) => ({ ...segment, text: filterLiveTranscriptText(segment.text) }));
  const segments = mergeWindows(state.segments, spoken);
  const settledMs = Math.max(...heard.map(segmentEndMs));
  return {
    ...withoutError,
    segments,
    partial: state.partial.filter(({ startMs }) => startMs >= settledMs),
    caption: segments.at(-1)?.text ?? state.caption,
  };
}

/** Settles the open text at the end, when nothing can change any more. */
export const commitTrailingPartials = (state: LiveTranscriptState): LiveTranscriptState => ({
  ...applyTranscriptResult(state, state.partial),
  partial: [],
});
