/** What every caption engine is to the rest: it hears live audio and tells of the words in it. */

import type { RuntimeBudget } from '../speech/tools/runtime-budget';
import type { TranscriptSegment } from '../speech/transcript-segment';

export type EngineEvent =
  /** The engine hears again, after it has told of an error. */
  | { type: 'ready' }
  /** The phrase that is being heard has changed, or a piece of it is settled. */
  | { type: 'partial' | 'final'; text: string; offsetMs: number }
  | { type: 'error'; message: string };

export type EngineState = {
  /** What is settled, in order. More comes at the end; a segment that stands here never changes. */
  segments: readonly TranscriptSegment[];
  /** The same as lines, "[0:07] We will ship it." Only the last one may still change. */
  committedLines: readonly string[];
  committedProse: string;
  /** The phrase that is being heard, as one segment; none between two phrases. */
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
  /** A transcriber process of its own; else windows of audio go to the resident speech server. */
  native: boolean;
  /** 16 kHz mono 16-bit audio, and where in the capture it begins. */
  push: (audio: Uint8Array, offsetMs: number) => void;
  /** At Stop: hears what is left and settles the last phrase. Takes no longer than the audio that waits allows. */
  finalize: (options?: { timeoutMs?: number }) => Promise<void>;
  /** Settles the open phrase as it is and ends everything that runs for the session. */
  close: () => void;
  getState: () => EngineState;
};

/** What an engine needs of the machine. */
export type EngineOptions = {
  budget: RuntimeBudget;
  modelPath: string;
  /** Asks for the transcriber with a process of its own. Where that does not start, the resident server listens. */
  preferNative: boolean;
};

export type CreateCaptionEngine = (options: EngineOptions & { onEvent: (event: EngineEvent) => void }) => CaptionEngine;
