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

/** If a result has no time, its words are assumed to have been said this long before the newest audio. */
const HEARD_AFTER_MS = 600;
const SHORTEST_TAIL_MS = 200;

type Outside = {
  /** Null when there is no transcriber, or it does not start. */
  startTranscriber: (options: StreamTranscriberOptions) => StreamTranscriber | null;
  budget: RuntimeBudget;
  modelPath: string;
  onEvent: (event: EngineEvent) => void;
  /** Called if the transcriber ends before it is ready. Another engine must take over, including the waiting audio. */
  onFailedStart: (waiting: readonly WaitingAudio[]) => void;
};

type WaitingAudio = { audio: Uint8Array; offsetMs: number; ms: number };

/** Creates captions with a transcriber process, which reads all audio of the capture and reports the words in it. */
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
  /** The transcriber accepts no audio, because it has ended or is far behind. */
  let isDeaf = false;
  let skipAheadCount = 0;
  /** Where in the capture the transcriber's audio begins. */
  let originMs: number | undefined;
  /** How much audio the transcriber has received, and how much of it when it last reported words. */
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
      const estimatedMs = (originMs ?? 0) + Math.max(0, writtenMs - Math.min(timing.windowMs, HEARD_AFTER_MS));
      core.applyPartial(words, offsetMs || estimatedMs);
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

  /** Keeps only the newest audio, to stay close to the meeting. The transcript of the whole recording has the rest. */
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

    /** Sends some silence, which makes the transcriber report its last words. */
    async finalize({ timeoutMs = 15_000 } = {}) {
      // If the model is still loading, the transcriber reads the waiting audio afterwards.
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
