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
import { type Hearing, readHearing, settledLength, withoutCutWord } from './window-hearing';

/** Less speech is not worth a window. */
const MIN_WINDOW_MS = 400;
const PCM_CAP_MS = 120_000;
const FINALIZE_TIMEOUT_CAP_MS = 3_600_000;

/** The server listens again when it has rested three times as long as it took, and at most so often. */
const LOOK_SHARE = 4;
const SHORTEST_STEP_MS = 300;
/** A server that is silent for so long hangs, or almost: the user reads why no words come, and Stop waits for no more. */
const LATE_AFTER_MS = 20_000;

/** Words fade out, and begin, more quietly than speech is. */
const FADE_MS = 200;
/** Where somebody speaks without a pause, the next window begins with some words of the last one. */
const OVERLAP_MS = 1500;
/** Where speech goes on for longer after the last word, the recogniser has left something out. */
const LEFT_OUT_MS = 1000;

type Outside = {
  /** Recognises a stretch of audio. Fails where no server can be had. */
  hear: (audio: Uint8Array, signal: AbortSignal) => Promise<TranscriptSegment[]>;
  budget: Pick<RuntimeBudget, 'pressure'>;
  onEvent: (event: EngineEvent) => void;
};

/** How long the last audio of a capture may take, by how much of it there is. */
const finalizeBudgetForPending = (pendingMs: number, timeoutMs: number, windowMs = 0) =>
  Math.min(FINALIZE_TIMEOUT_CAP_MS, Math.max(timeoutMs || 6000, 3 * pendingMs + windowMs + 15_000));

/**
 * Captions from the resident speech server. It hears the phrase that is being spoken again and again, each time with what
 * was said meanwhile, as often as the machine can well do it.
 */
export function createWindowStream({ hear, budget, onEvent }: Outside): CaptionEngine {
  const timing = streamTiming();
  const core = createCaptionCore({ timing, onEvent });
  const audio = createRecentAudio(PCM_CAP_MS);
  let hasBegun = false;
  /** The next window begins here: before the words that are not settled yet. */
  let fromMs = 0;
  /** All speech up to here has been heard. */
  let heardUntilMs = 0;
  /** It also holds the last settled words, because there was no pause after them. */
  let repeats = false;
  /** The words after the settled ones, as they were heard the last time, and since when they are the same. */
  let heardBefore = '';
  let sameSinceMs = 0;

  let looking: Promise<void> | null = null;
  let asking = new AbortController();
  let lookedAt = Number.NEGATIVE_INFINITY;
  let lookMs = 0;
  let failures = 0;
  let hasHeard = false;
  let hasProblem = false;
  let nextLook: NodeJS.Timeout | undefined;
  let isFinishing = false;
  let skipAheadCount = 0;

  const isAllHeard = () => heardUntilMs >= Math.min(audio.endMs(), audio.speechEndMs() + FADE_MS);

  // --- When to listen -----------------------------------------------------------------------------------------------------

  /** How long the server rests before it listens again: for ever, as long as nothing is said. */
  function restMs(): number {
    const endMs = audio.endMs();
    const restOf = (stepMs: number) => Math.max(0, stepMs - (performance.now() - lookedAt));
    // Not loud enough for speech, but no silence either.
    if (isAllHeard()) return audio.soundEndMs() > heardUntilMs ? restOf(timing.stepMs) : Number.POSITIVE_INFINITY;
    if (endMs - audio.speechEndMs() >= FADE_MS) return 0;
    if (endMs - fromMs < MIN_WINDOW_MS) return Number.POSITIVE_INFINITY;
    const isAtEase = budget.pressure === 'ok' && failures < 2;
    if (!isAtEase) return restOf(timing.stepMs);
    return restOf(Math.min(timing.stepMs, Math.max(SHORTEST_STEP_MS, LOOK_SHARE * lookMs)));
  }

  /** All audio whose words are not settled, as far as it fits into a window. */
  function nextWindow() {
    const endMs = audio.endMs();
    fromMs = Math.max(fromMs, audio.startMs());
    const wholeFits = () => endMs - fromMs <= timing.windowMs;
    // Also a window without words is heard only once.
    if (!wholeFits() && (core.openPhrase() || heardUntilMs >= fromMs + timing.windowMs)) {
      core.commitOpenPhrase({ isLastHearing: true });
      beginAfter(heardUntilMs);
    }
    // What was said first is heard, however long the server took to start.
    const mayLeaveOut = boundedLag().enabled && !isFinishing && lookMs > 0;
    if (!wholeFits() && mayLeaveOut) {
      skipAheadCount += 1;
      beginAnew(endMs - timing.windowMs, { repeating: repeats && heardUntilMs > endMs - timing.windowMs });
    }
    const untilMs = wholeFits() ? endMs : fromMs + timing.windowMs;
    const isLast = isFinishing && untilMs === endMs;
    const isMidSpeech = !isLast && audio.speechEndMs() >= untilMs;
    return { ...audio.between(fromMs, untilMs), endMs: untilMs, isMidSpeech };
  }

  /** Begins in a pause there; where there is none, early enough to know the settled words again. */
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

  async function look(): Promise<void> {
    const window = nextWindow();
    lookedAt = performance.now();
    asking = new AbortController();
    const tellingLate = setTimeout(tellProblem, LATE_AFTER_MS, CAPTIONS_LAG);
    try {
      const segments = await hear(window.audio, asking.signal);
      failures = 0;
      hasHeard = true;
      heardUntilMs = window.endMs;
      if (core.isClosed()) return;
      if (hasProblem) onEvent({ type: 'ready' });
      hasProblem = false;
      takeIn(readHearing(segments, window.startMs), window);
    } catch (error) {
      failures += 1;
      // The next window holds the same words, so that one failure alone costs nothing.
      if (failures === 1) console.warn('tavlo: live stream inference failed', error);
      else {
        heardUntilMs = window.endMs;
        tellProblem(hasHeard ? CAPTIONS_LAG : COULD_NOT_START);
      }
    } finally {
      clearTimeout(tellingLate);
      lookMs = performance.now() - lookedAt;
    }
  }

  const isLate = () => looking !== null && performance.now() - lookedAt >= LATE_AFTER_MS;

  function startLooking(): Promise<void> {
    looking ??= look().finally(() => {
      looking = null;
      lookWhenDue();
    });
    return looking;
  }

  function lookWhenDue() {
    clearTimeout(nextLook);
    const ms = restMs();
    if (looking || core.isClosed() || ms === Number.POSITIVE_INFINITY) return;
    if (ms === 0) void startLooking();
    else nextLook = setTimeout(lookWhenDue, ms);
  }

  // --- What was heard -----------------------------------------------------------------------------------------------------

  function takeIn(heard: Hearing, window: ReturnType<typeof nextWindow>) {
    if (!heard.text || isLoneYou(heard.text)) return;
    const beyondSettled = repeats ? newWordsInWindow(core.textNear(heard.text), heard.text) : null;
    const words = beyondSettled ?? heard.text;
    const from = heard.text.length - words.length;

    // The recogniser sometimes stops after a sentence, and hears the next one only by itself.
    const { endMs } = heard.part(0);
    const leftOutMs = Math.min(window.endMs, audio.speechEndMs()) - endMs;
    const canSettle = !words || shouldCommitLiveText(words);
    const hasLeftOut = leftOutMs > LEFT_OUT_MS && canSettle && endMs - fromMs > MIN_WINDOW_MS;
    if (!hasLeftOut) return takePhrase(heard, from, window);
    if (words) core.settle(heard.part(from), { text: '', startMs: endMs, endMs });
    beginAfter(endMs, endMs, 0);
    heardUntilMs = endMs;
  }

  /** The words from there on are one phrase, of which the finished sentences are settled. */
  function takePhrase(heard: Hearing, from: number, { startMs, endMs, isMidSpeech }: ReturnType<typeof nextWindow>) {
    const words = heard.text.slice(from);
    const isCut = isMidSpeech && heard.part(from).endMs >= endMs - FADE_MS;
    const phrase = isCut ? withoutCutWord(words, heardBefore) : words;
    const settled = settledLength(phrase, heardBefore, endMs - startMs > 0.7 * timing.windowMs);
    if (words !== heardBefore) sameSinceMs = endMs;
    heardBefore = words;

    const open = { ...heard.part(from + settled), text: phrase.slice(settled).trim() };
    if (settled === 0) {
      core.setOpenPhrase(open);
      // Noise can hide that the speaker rests.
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
    if (looking || !isAllHeard() || audio.endMs() - audio.speechEndMs() <= timing.speechTailMs) return;
    // Silence needs no hearing.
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
      lookWhenDue();
    },

    async finalize({ timeoutMs = 6000 } = {}) {
      isFinishing = true;
      const pendingMs = audio.endMs() - heardUntilMs;
      const deadline = performance.now() + finalizeBudgetForPending(pendingMs, timeoutMs, timing.windowMs);
      while (!core.isClosed() && performance.now() < deadline && !isLate() && (looking || !isAllHeard())) {
        const looked = startLooking();
        await withTimeout(looked, Math.max(1, Math.min(deadline, lookedAt + LATE_AFTER_MS) - performance.now()));
      }
      core.commitOpenPhrase();
    },

    close() {
      clearTimeout(nextLook);
      core.close();
      // The next one who needs the server must not wait for it.
      if (isLate()) asking.abort();
    },

    getState: () => ({
      ...core.getState(),
      pendingMs: isAllHeard() ? 0 : audio.endMs() - heardUntilMs,
      skipAheadCount,
    }),
  };
}
