/** What is known of a meeting's speech while it is recorded. Every change gives a new state. */

import { mergeWindows } from '../speech/merge-segments';
import { pcmDurationMs } from '../speech/pcm';
import { pcmHasSpeech } from '../speech/speech-filter';
import type { TranscribeWindow, WindowOptions } from '../speech/transcribe-window';
import { segmentEndMs, type TranscriptSegment } from '../speech/transcript-segment';

export type LiveTranscriptState = {
  /** Settled, in order. */
  segments: TranscriptSegment[];
  /** May still change. */
  partial: TranscriptSegment[];
  /** The latest line. */
  caption: string;
  /** The settled caption lines of a lane that listens to a stream, and the phrase it is hearing. */
  committedProse: string;
  phraseBest: string;
  failedWindows: number;
  failedOffsets: number[];
  lastError?: { code: string; message: string };
  /** For the checkpoint, window files and spilled audio. */
  workDir: string;
};

/** Partial text gives way to final text. */
type WindowKind = 'partial' | 'final';

/** Live audio is quieter than what people record on purpose. */
const LIVE_SPEECH_LEVEL = 28;
const LIVE_MIN_ENQUEUE_MS = 300;

type LoadCheckpoint = (workDir: string) => Partial<LiveTranscriptState> | null;

/** Goes on where a lane with the same folder has stopped. */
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

const copyOf = (segments: readonly TranscriptSegment[]) => segments.map((segment) => ({ ...segment }));

export const cloneState = (state: LiveTranscriptState): LiveTranscriptState => ({
  ...state,
  segments: copyOf(state.segments),
  partial: copyOf(state.partial),
});

export const isSilent = (pcm: Uint8Array, threshold?: number) => !pcmHasSpeech(pcm, threshold);

/** Whether a piece of live audio is worth the recogniser's time. */
export const shouldEnqueueLivePcm = (pcm: Uint8Array) =>
  !isSilent(pcm, LIVE_SPEECH_LEVEL) && pcmDurationMs(pcm) >= LIVE_MIN_ENQUEUE_MS;

export const audioEndMs = (offsetMs: number, pcm: Uint8Array) => offsetMs + pcmDurationMs(pcm);

export function applyTranscriptResult(
  state: LiveTranscriptState,
  heard: readonly TranscriptSegment[],
  kind: WindowKind = 'final',
): LiveTranscriptState {
  if (!heard.length) return cloneState(state);
  const { lastError: _, ...sound } = cloneState(state);
  if (kind === 'partial') return { ...sound, partial: copyOf(heard), caption: heard.at(-1)?.text ?? '' };
  const segments = mergeWindows(state.segments, heard);
  const settledMs = Math.max(...heard.map(segmentEndMs));
  return {
    ...sound,
    segments,
    partial: sound.partial.filter(({ startMs }) => startMs >= settledMs),
    caption: segments.at(-1)?.text ?? state.caption,
  };
}

/** At the end nothing changes any more: what is open settles. */
export const commitTrailingPartials = (state: LiveTranscriptState): LiveTranscriptState => ({
  ...applyTranscriptResult(state, state.partial),
  partial: [],
});

export async function appendWindow(
  state: LiveTranscriptState,
  { pcm, offsetMs, kind = 'final' }: { pcm: Uint8Array; offsetMs: number; kind?: WindowKind },
  { liveCaptions = true, ...options }: Omit<WindowOptions, 'partial' | 'preferCli'>,
  transcribeWindow: TranscribeWindow,
): Promise<LiveTranscriptState> {
  if (isSilent(pcm, LIVE_SPEECH_LEVEL)) {
    options.onTrace?.('append_silent', { offsetMs, kind, bytes: pcm.length });
    return cloneState(state);
  }
  const startedAt = Date.now();
  const isPartial = kind === 'partial';
  const heard = await transcribeWindow(pcm, offsetMs, state.workDir, {
    ...options,
    partial: isPartial,
    liveCaptions: liveCaptions && !isPartial,
  });
  const inferMs = Date.now() - startedAt;
  options.onTrace?.('infer_window', { offsetMs, kind, pcmMs: pcmDurationMs(pcm), inferMs, segments: heard.length });
  // The final hearing may bring nothing of what the ones before it have brought.
  return applyTranscriptResult(state, heard.length || isPartial ? heard : state.partial, kind);
}
