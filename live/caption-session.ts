/** The captions of one capture: feeds the engine, keeps a copy of the text on the disk and tells the lane what is new. */

import type { Settings } from '../core/settings-values';
import { createCheckpointWriter } from './caption-checkpoint';
import type { CaptionEngine, CreateCaptionEngine, EngineEvent, EngineOptions, EngineState } from './caption-engine';

type LiveCaptionEngine = Settings['liveCaptionEngine'];

export type CaptionSessionOptions = EngineOptions & {
  /** The folder of the checkpoint, which must exist. */
  workDir: string;
  /**
   * After every change. A problem is a sentence for the user; there may be no more captions from then on. An empty one
   * tells that it is over.
   */
  onCaptions: (captions: EngineState, problem?: string) => void;
};

export type CaptionSession = Pick<CaptionEngine, 'native' | 'push' | 'getState'> & {
  /** At Stop: hears what is left, as long as the audio that waits allows, settles everything and closes. */
  finish: () => Promise<void>;
  /** Settles the open phrase as it is and ends everything that runs for the captions. */
  close: () => void;
  /** Ends it all for a capture that is thrown away: nothing more is told or written. */
  discard: () => void;
};

/**
 * The open phrase changes several times a second; what is settled is saved at once. The longer a meeting lasts, the more
 * must be written for a phrase.
 */
const SAVED_EVERY_MS = 500;
const MORE_MS_PER_SEGMENT = 1;

/** How a capture is captioned. With `tavlo-vad` that is left to others: there is no caption session. */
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
  let heard = '';
  let isDiscarded = false;

  function onEvent(event: EngineEvent) {
    if (isDiscarded) return;
    const captions = stream.getState();
    if (event.type === 'ready') {
      problem = '';
      return onCaptions(captions, problem);
    }
    if (event.type === 'error') {
      // A dead transcriber says so again with every piece of audio.
      const words = `${captions.segments.length} ${captions.phraseBest}`;
      if (event.message === problem && words === heard) return;
      [problem, heard] = [event.message, words];
    }
    const restMs = Math.max(SAVED_EVERY_MS, captions.segments.length * MORE_MS_PER_SEGMENT);
    if (event.type !== 'partial' || performance.now() - savedAt >= restMs) {
      savedAt = performance.now();
      checkpoint.save(captions);
    }
    onCaptions(captions, event.type === 'error' ? event.message : undefined);
  }

  const stream = createCaptionEngine({ ...wanted, onEvent });
  return {
    get native() {
      return stream.native;
    },
    push: stream.push,
    getState: stream.getState,
    async finish() {
      await stream.finalize();
      stream.close();
      // Whoever saves the capture's text next must not be overtaken.
      await checkpoint.settled();
    },
    close: stream.close,
    discard() {
      isDiscarded = true;
      checkpoint.end();
      stream.close();
    },
  };
}
