/** The interface of all caption engines, which turn live audio into words. */

import type { RuntimeBudget } from '../speech/tools/runtime-budget';
import type { TranscriptSegment } from '../speech/transcript-segment';

export type EngineEvent =
  /** The engine works again after an error. */
  | { type: 'ready' }
  /** The phrase that is being heard has changed, or a piece of it is settled. */
  | { type: 'partial' | 'final'; text: string; offsetMs: number }
  | { type: 'error'; message: string };

export type EngineState = {
  /** Settled segments, in order. New ones are added at the end; existing ones never change. */
  segments: readonly TranscriptSegment[];
  /** The same as lines, like "[0:07] We will ship it." Only the last line may still change. */
  committedLines: readonly string[];
  committedProse: string;
  /** The phrase that is being heard, as a single segment. Empty between two phrases. */
  partial: readonly TranscriptSegment[];
  phraseBest: string;
  /** The latest words: the open phrase, else the last settled line. */
  caption: string;
  /** How much audio still waits to be heard. */
  pendingMs: number;
  /** How often audio was left out to keep up with the speakers. */
  skipAheadCount: number;
};

export type CaptionEngine = {
  /** Whether the engine has its own transcriber process. If not, it sends windows of audio to the speech server. */
  native: boolean;
  /** 16 kHz mono 16-bit audio, and where in the capture it begins. */
  push: (audio: Uint8Array, offsetMs: number) => void;
  /** Called at Stop: transcribes the remaining audio within a time limit, and settles the last phrase. */
  finalize: (options?: { timeoutMs?: number }) => Promise<void>;
  /** Settles the open phrase as it is and stops everything that runs for the session. */
  close: () => void;
  getState: () => EngineState;
};

/** The model that an engine uses, and how much of the machine. */
export type EngineOptions = {
  budget: RuntimeBudget;
  modelPath: string;
  /** Prefers a transcriber with its own process. If that doesn't start, the resident speech server is used. */
  preferNative: boolean;
};

export type CreateCaptionEngine = (options: EngineOptions & { onEvent: (event: EngineEvent) => void }) => CaptionEngine;
