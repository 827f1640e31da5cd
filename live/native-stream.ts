import { withTimeout } from '../core/time-limit';
import { collapseConsecutiveNgramRepeats } from '../speech/looped-speech';
import { BYTES_PER_SAMPLE, pcmDurationMs, SAMPLE_RATE } from '../speech/pcm';
import { filterLiveTranscriptText } from '../speech/speech-filter';
import type { RuntimeBudget } from '../speech/tools/runtime-budget';
import { createCaptionCore } from './caption-core';
import type { CaptionEngine, EngineEvent } from './caption-engine';
import { createSpeechDetector } from './recent-audio';
import { boundedLag, streamTiming } from './stream-timing';
import {
  STREAM_DISCONNECTED,
  type StreamTranscriber,
  type StreamTranscriberOptions,
  type TranscriberLine,
} from './stream-transcriber';

/** A hypothesis without a time tells of words that were said so long before the newest audio. */
const HEARD_AFTER_MS = 600;
const SHORTEST_TAIL_MS = 200;

type Outside = {
  /** Null when there is no transcriber, or it does not start. */
  startTranscriber: (options: StreamTranscriberOptions) => StreamTranscriber | null;
  budget: RuntimeBudget;
  modelPath: string;
  onEvent: (event: EngineEvent) => void;
  /** The transcriber has ended before it could hear anything: somebody else must listen, also to what waits. */
  onFailedStart: (waiting: readonly WaitingAudio[]) => void;
};

type WaitingAudio = { audio: Uint8Array; offsetMs: number; ms: number };

/** Captions from a transcriber process, which hears all audio of the capture and tells what it makes of it. */
export function createNativeStream({
  startTranscriber,
  onEvent,
  onFailedStart,
  ...machine
}: Outside): CaptionEngine | null {
  const timing = streamTiming();
  const core = createCaptionCore({ timing, onEvent });
  const longestWaitMs = timing.windowMs + boundedLag().pendingCapMs;
  /** Audio that came while the model was loading. */
  let waiting: WaitingAudio[] = [];
  let waitingMs = 0;
  let isReady = false;
  /** It takes no audio: it has ended, or has fallen far behind for a while. */
  let isDeaf = false;
  let skipAheadCount = 0;
  /** Where in the capture the transcriber's audio begins, how much it got, and how much of it when it last said words. */
  let originMs: number | undefined;
  let writtenMs = 0;
  let answeredMs = 0;
  const listen = createSpeechDetector();
  let lastSpeechAt = 0;
  let onWords = () => {};

  const transcriber = startTranscriber({ timing, ...machine, onLine, onEnd });
  if (!transcriber) return null;
  const { writePcm, stop } = transcriber;

  function onLine({ type, text, offsetMs, message }: TranscriberLine) {
    if (core.isClosed()) return;
    if (type === 'ready') startWriting();
    if (type === 'error') onEvent({ type, message: message || 'Tavlo-Transcribe-Stream error' });
    if (type !== 'partial' && type !== 'final') return;
    const words = collapseConsecutiveNgramRepeats(filterLiveTranscriptText(text ?? ''));
    if (words) {
      answeredMs = writtenMs;
      const heardMs = (originMs ?? 0) + Math.max(0, writtenMs - Math.min(timing.windowMs, HEARD_AFTER_MS));
      core.applyPartial(words, offsetMs || heardMs);
      if (type === 'final') core.commitOpenPhrase();
    }
    core.scheduleStabilityCommit(lastSpeechAt);
    core.commitWhenReady(lastSpeechAt);
    onWords();
  }

  function onEnd(problem?: string) {
    if (core.isClosed()) return;
    if (!isReady) return onFailedStart(waiting);
    if (problem) onEvent({ type: 'error', message: problem });
    onWords();
  }

  function write(audio: Uint8Array, ms: number): boolean {
    if (listen(audio).isSpeech) lastSpeechAt = Date.now();
    writtenMs += ms;
    core.commitWhenReady(lastSpeechAt);
    return writePcm(audio);
  }

  function startWriting() {
    isReady = true;
    for (const { audio, ms } of waiting) write(audio, ms);
    waiting = [];
  }

  /** The newest audio is what the meeting is at; what was said before it, the whole recording tells. */
  function keepWaiting(piece: WaitingAudio) {
    waiting.push(piece);
    waitingMs += piece.ms;
    while (waitingMs > longestWaitMs && waiting.length > 1) {
      const skippedMs = waiting.shift()?.ms ?? 0;
      waitingMs -= skippedMs;
      originMs = (originMs ?? 0) + skippedMs;
      skipAheadCount += 1;
    }
  }

  return {
    native: true,

    push(audio, offsetMs) {
      if (core.isClosed() || audio.length === 0) return;
      originMs ??= offsetMs;
      const ms = pcmDurationMs(audio);
      if (!isReady) return keepWaiting({ audio, offsetMs, ms });
      const wasDeaf = isDeaf;
      isDeaf = !write(audio, ms);
      if (isDeaf) onEvent({ type: 'error', message: STREAM_DISCONNECTED });
      else if (wasDeaf) onEvent({ type: 'ready' });
    },

    /** Silence makes the transcriber say what it still has. */
    async finalize({ timeoutMs = 15_000 } = {}) {
      startWriting();
      const lastWords = new Promise<void>((resolve) => {
        onWords = resolve;
      });
      const silenceMs = Math.max(timing.stepMs, SHORTEST_TAIL_MS);
      const isHeard = writePcm(new Uint8Array((silenceMs * SAMPLE_RATE * BYTES_PER_SAMPLE) / 1000));
      if (isHeard) await withTimeout(lastWords, timeoutMs);
      core.commitOpenPhrase();
    },

    close() {
      core.close();
      stop();
    },

    getState: () => ({ ...core.getState(), pendingMs: Math.max(0, writtenMs - answeredMs), skipAheadCount }),
  };
}
