/** The captions of one capture: feeds the engine, keeps a copy of the text on disk and reports all changes. */

import type { Settings } from '../core/settings-values';
import { createCheckpointWriter } from './caption-checkpoint';
import type { CaptionEngine, CreateCaptionEngine, EngineEvent, EngineOptions, EngineState } from './caption-engine';

type LiveCaptionEngine = Settings['liveCaptionEngine'];

export type CaptionSessionOptions = EngineOptions & {
  /** The folder of the checkpoint, which must exist. */
  workDir: string;
  /**
   * Called after every change. `problem` is a message for the user, and there may be no more captions from then on. An
   * empty one means that the problem is over. If it's missing, nothing has changed about the last one.
   */
  onCaptions: (captions: EngineState, problem?: string) => void;
};

export type CaptionSession = Pick<CaptionEngine, 'native' | 'push' | 'getState'> & {
  /** Called at Stop: transcribes the remaining audio within a time limit, settles everything and closes. */
  finish: () => Promise<void>;
  /** Settles the open phrase as it is and stops everything that runs for the captions. */
  close: () => void;
  /** Stops everything for a capture that is discarded. Nothing more is reported or written. */
  discard: () => void;
};

/**
 * While only the open phrase changes, captions are saved at this interval; settled text is saved at once. The interval
 * grows with the number of segments, because every save writes the whole text.
 */
const SAVED_EVERY_MS = 500;
const MORE_MS_PER_SEGMENT = 1;

/** Returns the caption engine that the settings ask for. With `tavlo-vad` there is no caption session. */
export function engineFromSettings({ liveCaptionEngine }: { liveCaptionEngine?: string }): LiveCaptionEngine {
  const wanted = liveCaptionEngine?.trim();
  return wanted === 'tavlo-vad' || wanted === 'dual' ? wanted : 'tavlo-stream';
}

/** Throws when no engine can be made. */
export function startCaptionSession(
  { workDir, onCaptions, ...wanted }: CaptionSessionOptions,
  createCaptionEngine: CreateCaptionEngine,
): CaptionSession {
  const checkpoint = createCheckpointWriter(workDir);
  let savedAt = Number.NEGATIVE_INFINITY;
  let problem = '';
  /** What had been heard when the problem was last reported. */
  let wordsAtProblem = '';
  let isDiscarded = false;

  function onEvent(event: EngineEvent) {
    if (isDiscarded) return;
    const captions = engine.getState();
    if (event.type === 'ready') {
      problem = '';
      return onCaptions(captions, problem);
    }
    if (event.type === 'error') {
      // A dead transcriber reports the same error for every piece of audio, but hears no more words.
      const words = `${captions.segments.length} ${captions.phraseBest}`;
      if (event.message === problem && words === wordsAtProblem) return;
      [problem, wordsAtProblem] = [event.message, words];
    }
    const restMs = Math.max(SAVED_EVERY_MS, captions.segments.length * MORE_MS_PER_SEGMENT);
    if (event.type !== 'partial' || performance.now() - savedAt >= restMs) {
      savedAt = performance.now();
      checkpoint.save(captions);
    }
    onCaptions(captions, event.type === 'error' ? event.message : undefined);
  }

  const engine = createCaptionEngine({ ...wanted, onEvent });
  return {
    get native() {
      return engine.native;
    },
    push: engine.push,
    getState: engine.getState,
    async finish() {
      await engine.finalize();
      engine.close();
      // The caller saves the final text to the same file next. A write that is still running must not overwrite it.
      await checkpoint.settled();
    },
    close: engine.close,
    discard() {
      isDiscarded = true;
      checkpoint.end();
      engine.close();
    },
  };
}
