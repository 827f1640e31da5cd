import { createSerialQueue } from '../core/serial-queue';
import { segmentCoverageMs } from '../speech/merge-segments';
import { pcmDurationMs } from '../speech/pcm';
import { liveInferParallel, type RuntimeBudget } from '../speech/tools/runtime-budget';
import type { TranscribeWindow } from '../speech/transcribe-window';
import type { TranscriptSegment } from '../speech/transcript-segment';
import { CAPTIONS_LAG } from './caption-notices';
import { applyTranscriptResult, isSilentLive, type LiveTranscriptState } from './live-transcript-state';
import type { SpillFile } from './spill-file';
import {
  addWindow,
  type CatchUpStatus,
  catchUpStatus,
  type LiveWindow,
  takeWindow,
  type WaitingWindow,
} from './window-backlog';

const CHECKPOINT_FAILED = 'Could not persist live captions. Recorded audio is kept for recovery.';
const MOST_FAILED_OFFSETS = 64;
const MANY_WAITING = 6;

type Outside = {
  budget: RuntimeBudget;
  /** Keeps waiting audio on disk when there is too much of it. Without this, all of it stays in memory. */
  spill?: SpillFile;
  transcribeWindow: TranscribeWindow;
  saveCheckpoint: (state: LiveTranscriptState) => Promise<void>;
  trace: (event: string, fields: Record<string, unknown>) => void;
  /** Called before each window. */
  refreshBudget: () => RuntimeBudget;
  /** Called before the first window. */
  warmRuntime: () => Promise<unknown>;
  onUpdate: (state: LiveTranscriptState) => void;
  onCatchingUp: (status: CatchUpStatus) => void;
  /** The state already counts this failure. */
  onError: (error: { code?: string; message?: string }, state: LiveTranscriptState) => void;
};

export type WindowWorker = ReturnType<typeof createWindowWorker>;

/** Transcribes windows of live speech, however many arrive at once. A window that fails is counted, but not retried. */
export function createWindowWorker(initial: LiveTranscriptState, outside: Outside) {
  const { spill, trace, onUpdate } = outside;
  const inTurn = createSerialQueue();
  let { budget } = outside;
  let state = initial;
  let waiting: WaitingWindow[] = [];
  let inFlight = 0;
  let isDraining = false;
  let isEnding = false;
  let isDiscarded = false;
  let warming: Promise<unknown> | undefined;
  let wakeWhenIdle: (() => void)[] = [];

  const status = () => catchUpStatus(waiting, budget.maxPendingFinals);
  const isBusy = () => inFlight > 0;
  const hasWork = () => isBusy() || waiting.length > 0;

  // --- What becomes of a window -----------------------------------------------------------------------------------------

  /** Applies results one after another, because each builds on the one before. */
  const applyInTurn = (change: () => Promise<void>) =>
    inTurn(async () => {
      if (isDiscarded) return;
      await change();
      outside.onCatchingUp(status());
    });

  async function take(window: LiveWindow, heard: TranscriptSegment[], startedAt: number) {
    const { offsetMs, enqueuedAt } = window;
    const before = state.segments.length;
    state = applyTranscriptResult(state, heard);
    await outside.saveCheckpoint(state);
    if (isDiscarded) return;
    const { count, lastEndMs } = segmentCoverageMs(state.segments);
    trace('pump_job_end', {
      offsetMs,
      kind: 'final',
      segBefore: before,
      segAfter: count,
      lastEndMs,
      failedWindows: state.failedWindows,
      pcmMs: pcmDurationMs(window.pcm),
      queueWaitMs: Math.max(0, startedAt - enqueuedAt),
      pumpMs: Date.now() - startedAt,
      captionLagMs: Date.now() - enqueuedAt,
      pendingAfter: waiting.length,
      parallel: liveInferParallel(budget.noGpu),
    });
    onUpdate(state);
  }

  async function fail(offsetMs: number, error: { code?: string; message?: string }) {
    const { code, message } = error;
    trace('pump_job_error', { offsetMs, code: code ?? 'error', message: message?.slice(0, 200) || 'error' });
    const lastError = { code: code || 'LIVE_WINDOW_ERROR', message: CAPTIONS_LAG };
    const failedOffsets = [...state.failedOffsets, offsetMs].slice(-MOST_FAILED_OFFSETS);
    state = { ...state, failedWindows: state.failedWindows + 1, failedOffsets, lastError };
    outside.onError(error, state);
    await outside.saveCheckpoint(state).catch(() => {
      state = { ...state, lastError: { ...lastError, message: CHECKPOINT_FAILED } };
    });
    if (!isDiscarded) onUpdate(state);
  }

  async function hear({ offsetMs, pcm }: LiveWindow): Promise<TranscriptSegment[]> {
    const place = { offsetMs, kind: 'final' };
    if (isSilentLive(pcm)) {
      trace('append_silent', { ...place, bytes: pcm.length });
      return [];
    }
    const startedAt = Date.now();
    const options = { liveCaptions: true, budget, onTrace: trace };
    const heard = await outside.transcribeWindow(pcm, offsetMs, state.workDir, options);
    const inferMs = Date.now() - startedAt;
    trace('infer_window', { ...place, pcmMs: pcmDurationMs(pcm), inferMs, segments: heard.length });
    return heard;
  }

  async function work(window: LiveWindow) {
    const startedAt = Date.now();
    const { offsetMs, pcm } = window;
    const parallel = liveInferParallel(budget.noGpu);
    const queueDepth = waiting.length;
    trace('pump_job_start', { offsetMs, kind: 'final', queueDepth, bytes: pcm.length, parallel, inFlight });
    inFlight += 1;
    try {
      budget = outside.refreshBudget();
      const heard = await hear(window);
      await applyInTurn(() => take(window, heard, startedAt));
    } catch (error) {
      await applyInTurn(() => fail(offsetMs, error as Error)).catch((reason) =>
        console.warn('tavlo: live window', reason),
      );
    } finally {
      inFlight -= 1;
      void pump();
    }
  }

  // --- Which comes next -------------------------------------------------------------------------------------------------

  function next(): LiveWindow | null {
    for (;;) {
      const [first] = waiting;
      try {
        const taken = takeWindow(waiting, { isDraining, spill });
        waiting = taken?.rest ?? [];
        return taken?.window ?? null;
      } catch (error) {
        waiting = waiting.slice(1);
        applyInTurn(() => fail(first?.offsetMs ?? 0, error as Error)).catch(() => {});
      }
    }
  }

  async function pump() {
    warming ??= outside.warmRuntime().catch(() => {});
    await warming;
    while (inFlight < liveInferParallel(budget.noGpu)) {
      const window = next();
      if (!window) break;
      void work(window);
    }
    if (hasWork()) return;
    isDraining = false;
    const waking = wakeWhenIdle;
    wakeWhenIdle = [];
    for (const wake of waking) wake();
  }

  async function drain(): Promise<LiveTranscriptState> {
    trace('drain_start', { pending: waiting.length, busy: isBusy(), segCount: state.segments.length });
    if (hasWork()) {
      isDraining = true;
      await new Promise<void>((wake) => {
        wakeWhenIdle.push(wake);
        void pump();
      });
    }
    // Waits for the failures of windows that couldn't be read, so that they are counted too.
    await inTurn(async () => {});
    const { segments, failedWindows } = state;
    trace('drain_end', { pending: waiting.length, segCount: segments.length, failedWindows });
    return state;
  }

  return {
    /** Returns false once the worker has been told to end. */
    enqueue(pcm: Uint8Array, offsetMs: number): boolean {
      if (isEnding) return false;
      const enqueuedAt = Date.now();
      const pending = waiting.length;
      trace('final_enqueue', { offsetMs, bytes: pcm.length, pending, busy: isBusy(), enqueuedAt });
      const room = { most: budget.maxPendingFinals, isBehind: isBusy() && pending >= 2, spill };
      try {
        waiting = addWindow(waiting, { pcm, offsetMs, enqueuedAt }, room);
      } catch (error) {
        applyInTurn(() => fail(offsetMs, error as Error)).catch(() => {});
      }
      const now = status();
      if (waiting.length > MANY_WAITING) trace('queue_pressure', { pending: waiting.length, lagMs: now.lagMs });
      outside.onCatchingUp(now);
      void pump();
      return true;
    },
    drain,
    /** Accepts no more audio and finishes the waiting windows. `discard` drops them, and nothing more is reported. */
    async abandon({ discard = false } = {}): Promise<LiveTranscriptState> {
      isEnding = true;
      isDiscarded ||= discard;
      if (discard) waiting = [];
      else await drain();
      spill?.close();
      return state;
    },
    state: () => state,
    status,
    isBusy,
    hasWork,
  };
}
