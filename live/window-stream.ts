import { withTimeout } from '../core/time-limit';
import { isLoneYou } from '../speech/speech-filter';
import type { RuntimeBudget } from '../speech/tools/runtime-budget';
import type { TranscriptSegment } from '../speech/transcript-segment';
import { createCaptionCore } from './caption-core';
import type { CaptionEngine, EngineEvent } from './caption-engine';
import { CAPTIONS_LAG, COULD_NOT_START } from './caption-notices';
import { shouldCommitLiveText } from './caption-phrases';
import { newWordsInWindow } from './new-words';
import { createRecentAudio } from './recent-audio';
import { boundedLag, streamTiming } from './stream-timing';
import { createWindowText, settledLength, type WindowText, withoutCutWord } from './window-hearing';

/** Less speech than this is not worth a request. */
const MIN_WINDOW_MS = 400;
const PCM_CAP_MS = 120_000;
const FINALIZE_TIMEOUT_CAP_MS = 3_600_000;

/**
 * While somebody speaks, the next request starts after this many times as long as the last one took, so that the server
 * rests up to three quarters of the time. Requests start at least `SHORTEST_STEP_MS` apart.
 */
const STEP_PER_REQUEST = 4;
const SHORTEST_STEP_MS = 300;
/**
 * After this time without an answer, the server probably hangs. The user is told why there are no captions, and Stop no
 * longer waits for it.
 */
const LATE_AFTER_MS = 20_000;

/** Words begin and end more quietly than the level that counts as speech. */
const FADE_MS = 200;
/** If the speaker doesn't pause, the next window repeats this much of the last one. */
const OVERLAP_MS = 1500;
/** If speech continues for longer than this after the last word in a result, the recogniser has skipped something. */
const LEFT_OUT_MS = 1000;

type Outside = {
  /** Transcribes a stretch of audio. Fails if no speech server is available. */
  hear: (audio: Uint8Array, signal: AbortSignal) => Promise<TranscriptSegment[]>;
  budget: Pick<RuntimeBudget, 'pressure'>;
  onEvent: (event: EngineEvent) => void;
};

/** Time limit for transcribing the last audio of a capture, depending on how much is left. */
const finalizeBudgetForPending = (pendingMs: number, timeoutMs: number, windowMs = 0) =>
  Math.min(FINALIZE_TIMEOUT_CAP_MS, Math.max(timeoutMs || 6000, 3 * pendingMs + windowMs + 15_000));

/**
 * Creates captions with the resident speech server. It transcribes the current phrase again and again, each time with
 * the newest audio, as often as the machine can handle.
 */
export function createWindowStream({ hear, budget, onEvent }: Outside): CaptionEngine {
  const timing = streamTiming();
  const core = createCaptionCore({ timing, onEvent });
  const audio = createRecentAudio(PCM_CAP_MS);
  let hasBegun = false;
  /** Where the next window begins: before the words that aren't settled yet. */
  let fromMs = 0;
  /** All speech up to here has been heard. */
  let heardUntilMs = 0;
  /** Whether the next window also contains the last settled words, because there was no pause after them. */
  let repeats = false;
  /** The unsettled words of the previous result, and since when they have been the same. */
  let heardBefore = '';
  let sameSinceMs = 0;

  let request: Promise<void> | null = null;
  let aborter = new AbortController();
  let requestedAt = Number.NEGATIVE_INFINITY;
  let requestMs = 0;
  let failures = 0;
  let hasHeard = false;
  let hasProblem = false;
  let nextRequest: NodeJS.Timeout | undefined;
  let isFinishing = false;
  let skipAheadCount = 0;

  const isAllHeard = () => heardUntilMs >= Math.min(audio.endMs(), audio.speechEndMs() + FADE_MS);

  // --- When to listen -----------------------------------------------------------------------------------------------------

  /** Returns how long to wait before the next request: forever, as long as nothing is said. */
  function restMs(): number {
    const endMs = audio.endMs();
    const restOf = (stepMs: number) => Math.max(0, stepMs - (performance.now() - requestedAt));
    // Sound that is too quiet for speech, but not silent, is still transcribed, only less often.
    if (isAllHeard()) return audio.soundEndMs() > heardUntilMs ? restOf(timing.stepMs) : Number.POSITIVE_INFINITY;
    if (endMs - audio.speechEndMs() >= FADE_MS) return 0;
    if (endMs - fromMs < MIN_WINDOW_MS) return Number.POSITIVE_INFINITY;
    const isAtEase = budget.pressure === 'ok' && failures < 2;
    if (!isAtEase) return restOf(timing.stepMs);
    return restOf(Math.min(timing.stepMs, Math.max(SHORTEST_STEP_MS, STEP_PER_REQUEST * requestMs)));
  }

  /**
   * Moves the start of the next window forward if the audio since then no longer fits into one. This settles the words
   * that were heard, or skips audio if the server can't keep up.
   */
  function fitWindow() {
    const endMs = audio.endMs();
    fromMs = Math.max(fromMs, audio.startMs());
    const isTooLong = () => endMs - fromMs > timing.windowMs;
    // Also moves on from a full window in which no words were heard.
    if (isTooLong() && (core.openPhrase() || heardUntilMs >= fromMs + timing.windowMs)) {
      core.commitOpenPhrase({ isLastHearing: true });
      beginAfter(heardUntilMs);
    }
    // Skips nothing until the first request has ended, however long the server takes to start.
    const mayLeaveOut = boundedLag().enabled && !isFinishing && requestMs > 0;
    if (isTooLong() && mayLeaveOut) {
      skipAheadCount += 1;
      beginAnew(endMs - timing.windowMs, { repeating: repeats && heardUntilMs > endMs - timing.windowMs });
    }
  }

  /** Returns all audio whose words aren't settled yet, as far as it fits into a window. */
  function currentWindow() {
    const endMs = audio.endMs();
    const untilMs = Math.min(endMs, fromMs + timing.windowMs);
    const isLast = isFinishing && untilMs === endMs;
    const isMidSpeech = !isLast && audio.speechEndMs() >= untilMs;
    return { ...audio.between(fromMs, untilMs), endMs: untilMs, isMidSpeech };
  }

  /**
   * Begins the next window in a pause near this time. If there is none, it begins earlier, so that the last settled
   * words can be recognised in it.
   */
  function beginAfter(ms: number, nextWordsMs = ms, overlapMs = OVERLAP_MS) {
    const pauseMs = audio.pauseBetween(ms - FADE_MS, nextWordsMs + FADE_MS);
    beginAnew(pauseMs ?? ms - overlapMs, { repeating: pauseMs === null });
  }

  function beginAnew(ms: number, { repeating = false } = {}) {
    fromMs = ms;
    repeats = repeating;
    heardBefore = '';
    audio.forgetBefore(ms);
  }

  function tellProblem(message: string) {
    if (core.isClosed()) return;
    hasProblem = true;
    onEvent({ type: 'error', message });
  }

  async function transcribeWindow(): Promise<void> {
    fitWindow();
    const window = currentWindow();
    requestedAt = performance.now();
    aborter = new AbortController();
    const tellingLate = setTimeout(tellProblem, LATE_AFTER_MS, CAPTIONS_LAG);
    try {
      const segments = await hear(window.audio, aborter.signal);
      failures = 0;
      hasHeard = true;
      heardUntilMs = window.endMs;
      if (core.isClosed()) return;
      if (hasProblem) onEvent({ type: 'ready' });
      hasProblem = false;
      takeIn(createWindowText(segments, window.startMs), window);
    } catch (error) {
      failures += 1;
      // A single failure costs nothing, because the next window contains the same words.
      if (failures === 1) console.warn('tavlo: live stream inference failed', error);
      else {
        heardUntilMs = window.endMs;
        tellProblem(hasHeard ? CAPTIONS_LAG : COULD_NOT_START);
      }
    } finally {
      clearTimeout(tellingLate);
      requestMs = performance.now() - requestedAt;
    }
  }

  const isLate = () => request !== null && performance.now() - requestedAt >= LATE_AFTER_MS;

  function startRequest(): Promise<void> {
    request ??= transcribeWindow().finally(() => {
      request = null;
      requestWhenDue();
    });
    return request;
  }

  function requestWhenDue() {
    clearTimeout(nextRequest);
    const ms = restMs();
    if (request || core.isClosed() || ms === Number.POSITIVE_INFINITY) return;
    if (ms === 0) void startRequest();
    else nextRequest = setTimeout(requestWhenDue, ms);
  }

  // --- What was heard -----------------------------------------------------------------------------------------------------

  function takeIn(heard: WindowText, window: ReturnType<typeof currentWindow>) {
    if (!heard.text || isLoneYou(heard.text)) return;
    const beyondSettled = repeats ? newWordsInWindow(core.textNear(heard.text), heard.text) : null;
    const words = beyondSettled ?? heard.text;
    const from = heard.text.length - words.length;

    // The recogniser sometimes stops after a sentence, and only hears the next one in a window of its own.
    const { endMs } = heard.part(0);
    const leftOutMs = Math.min(window.endMs, audio.speechEndMs()) - endMs;
    const canSettle = !words || shouldCommitLiveText(words);
    const hasLeftOut = leftOutMs > LEFT_OUT_MS && canSettle && endMs - fromMs > MIN_WINDOW_MS;
    if (!hasLeftOut) return takePhrase(heard, from, window);
    if (words) core.settle(heard.part(from), { text: '', startMs: endMs, endMs });
    beginAfter(endMs, endMs, 0);
    heardUntilMs = endMs;
  }

  /** Takes the words from index `from` on as one phrase, and settles its finished sentences. */
  function takePhrase(
    heard: WindowText,
    from: number,
    { startMs, endMs, isMidSpeech }: ReturnType<typeof currentWindow>,
  ) {
    const words = heard.text.slice(from);
    const isCut = isMidSpeech && heard.part(from).endMs >= endMs - FADE_MS;
    const phrase = isCut ? withoutCutWord(words, heardBefore) : words;
    const settled = settledLength(phrase, heardBefore, endMs - startMs > 0.7 * timing.windowMs);
    if (words !== heardBefore) sameSinceMs = endMs;
    heardBefore = words;

    const open = { ...heard.part(from + settled), text: phrase.slice(settled).trim() };
    if (settled === 0) {
      core.setOpenPhrase(open);
      // If the words stay the same, the speaker has paused, even if noise hides it.
      if (endMs - sameSinceMs >= timing.stepMs) settleAll();
      return;
    }
    const sentences = heard.part(from, from + settled);
    beginAfter(sentences.endMs, open.startMs);
    heardBefore = words.slice(settled).trim();
    core.settle(sentences, open);
  }

  function settleAll() {
    core.commitOpenPhrase();
    if (!core.openPhrase()) beginAnew(heardUntilMs - FADE_MS);
  }

  function settleWhenQuiet() {
    if (request || !isAllHeard() || audio.endMs() - audio.speechEndMs() <= timing.speechTailMs) return;
    // Silence doesn't need to be transcribed.
    if (audio.soundEndMs() <= heardUntilMs) heardUntilMs = audio.endMs();
    settleAll();
  }

  return {
    native: false,

    push(chunk, offsetMs) {
      if (core.isClosed() || chunk.length === 0) return;
      if (!hasBegun) fromMs = heardUntilMs = offsetMs;
      hasBegun = true;
      audio.add(chunk, offsetMs);
      settleWhenQuiet();
      requestWhenDue();
    },

    async finalize({ timeoutMs = 6000 } = {}) {
      isFinishing = true;
      const pendingMs = audio.endMs() - heardUntilMs;
      const deadline = performance.now() + finalizeBudgetForPending(pendingMs, timeoutMs, timing.windowMs);
      while (!core.isClosed() && performance.now() < deadline && !isLate() && (request || !isAllHeard())) {
        const requested = startRequest();
        const leftMs = Math.min(deadline, requestedAt + LATE_AFTER_MS) - performance.now();
        await withTimeout(requested, Math.max(1, leftMs));
      }
      core.commitOpenPhrase();
    },

    close() {
      clearTimeout(nextRequest);
      core.close();
      // Cancels a request that hangs, so that the next user of the server needn't wait for it.
      if (isLate()) aborter.abort();
    },

    getState: () => ({
      ...core.getState(),
      pendingMs: isAllHeard() ? 0 : audio.endMs() - heardUntilMs,
      skipAheadCount,
    }),
  };
}
