import { join } from 'node:path';
import type { Push, RequestHandlers } from '../core/operation';
import type { PlatformWindow } from '../platform';
import { createWindowTranscriber } from '../speech/transcribe-window';
import type { TranscriptSegment } from '../speech/transcript-segment';
import type { CreateCaptionEngine } from './caption-engine';
import { COULD_NOT_START } from './caption-notices';
import { type CaptionSessionOptions, startCaptionSession } from './caption-session';
import type { LiveCapture, LiveTranscription } from './live-capture';
import { createLiveLane, type LiveLane, type LiveLaneParts } from './live-lane';
import { summarizeTraceRows } from './live-pipeline-trace';
import { createLiveScreen } from './live-screen';
import type { liveOperations } from './operations';
import { pickEngine } from './pick-engine';

type Parts = Pick<
  LiveLaneParts,
  'userData' | 'settings' | 'speech' | 'diarizeEveryMs' | 'isPaused' | 'tellDegraded'
> & {
  /** The running captures by session id, the oldest first. */
  captures: () => ReadonlyMap<string, LiveCapture>;
  mainWindow: () => PlatformWindow | null;
  push: Push<typeof liveOperations, PlatformWindow>;
  createCaptionEngine?: CreateCaptionEngine;
};

/** The live transcription of all captures: creates a lane for each, and handles what windows send and request. */
export function createLive({ captures, ...parts }: Parts) {
  const { whisper, runtime } = parts.speech;
  const { createCaptionEngine = pickEngine(parts.speech) } = parts;
  const { transcribeWindow } = createWindowTranscriber(runtime, whisper);
  /** Null if live transcription failed to start or was dropped. The next piece of audio must not start it again. */
  const lanes = new WeakMap<LiveCapture, LiveLane | null>();
  const screen = createLiveScreen(parts.mainWindow, parts.push);
  let warming: Promise<boolean> | null = null;

  function warmUp(): Promise<boolean> {
    whisper.selectModel(whisper.defaultModelId());
    if (!whisper.serverPath() || !whisper.modelPath()) return Promise.resolve(false);
    warming ??= runtime
      .warmLiveInference()
      .then(runtime.running)
      .catch((error) => {
        console.warn('tavlo: meeting transcribe prep failed:', error);
        return false;
      })
      .finally(() => {
        warming = null;
      });
    return warming;
  }

  /** Whether another capture is running. A meeting that is still being finished must not overwrite its captions. */
  const isOvertaken = (capture: LiveCapture) =>
    capture.closing && [...captures().values()].some((other) => !other.closing && lanes.get(other));

  function openLane(capture: LiveCapture, workDir: string): LiveLane {
    const show = (lines: readonly string[]) => {
      if (!isOvertaken(capture)) screen.show(lines);
    };
    const tellDegraded: LiveLaneParts['tellDegraded'] = (...notice) => {
      if (!isOvertaken(capture)) parts.tellDegraded(...notice);
    };
    const startCaptions = (options: CaptionSessionOptions) => startCaptionSession(options, createCaptionEngine);
    return createLiveLane(capture, workDir, { ...parts, startCaptions, transcribeWindow, warmUp, show, tellDegraded });
  }

  function ensureLive(capture: LiveCapture): LiveLane | null {
    const known = lanes.get(capture);
    if (known !== undefined) return known;
    // Stays null if the start fails.
    lanes.set(capture, null);
    const lane = openLane(capture, join(capture.dir, 'live'));
    try {
      lane.listen();
      lanes.set(capture, lane);
      return lane;
    } catch (error) {
      console.warn('tavlo: live transcription did not start', error);
      lane.release();
      parts.tellDegraded(COULD_NOT_START, 'live-capture');
      return null;
    }
  }

  /** Returns the lane of the capture that a window has sent audio for, and creates it if necessary. */
  const laneFor = (sessionId: string, pcm: Uint8Array) => {
    const capture = captures().get(sessionId);
    if (!capture || pcm.length === 0) return null;
    if (capture.speechTools) {
      // Nobody can transcribe this audio yet, so the captions will lack it.
      capture.captionsCutOff = true;
      return null;
    }
    return ensureLive(capture);
  };

  async function drainLive(capture: LiveCapture, limitMs?: number): Promise<TranscriptSegment[]> {
    const lane = lanes.get(capture);
    return lane ? lane.finish(limitMs).catch(() => []) : [];
  }

  const live: LiveTranscription = {
    prepareMeetingTranscribe: warmUp,
    ensureLive: (capture) => void ensureLive(capture),
    waitLiveReady: async (capture) => (await ensureLive(capture)?.isReady()) ?? false,
    finishLive: async (capture) =>
      lanes
        .get(capture)
        ?.end()
        .catch((error) => console.warn('tavlo: live captions did not end well', error)),
    pinLiveTranscriptForMeeting: (capture, draft) => lanes.get(capture)?.pin(draft),
    liveResultOf: (capture) => lanes.get(capture)?.heard() ?? null,
    restoreLive: (capture, workDir) => void lanes.set(capture, openLane(capture, workDir)),
    drainLive,
    releaseLiveHold: (capture) => lanes.get(capture)?.release(),
    dropLive(capture) {
      lanes.get(capture)?.drop();
      lanes.set(capture, null);
    },
  };

  return {
    ...live,

    /** Shows what happened between sound and captions. Only for debugging, like the trace file: no window uses it. */
    pipelineTrace(sessionId: string) {
      const capture = captures().get(sessionId);
      const lane = capture && lanes.get(capture);
      const trace = lane?.pipelineTrace() ?? { status: null, tail: [], traceFile: '', workDir: '' };
      return { ...trace, ...summarizeTraceRows(trace.tail) };
    },

    /** Sends everything again to a main window that has loaded a new page. */
    resendLiveTranscript() {
      screen.forgetShown();
      // Captures that are closing are left out, because another user may have signed in since they ended.
      for (const capture of captures().values()) if (!capture.closing) lanes.get(capture)?.publishAnew();
    },

    requests: {
      appendLiveStreamAudio: (id, pcm, offsetMs) => laneFor(id, pcm)?.hear(pcm, Number(offsetMs) || 0),
      appendLiveAudio: (id, pcm, offsetMs, kind) =>
        laneFor(id, pcm)?.hearWindow(pcm, Number(offsetMs) || 0, kind === 'partial'),
      async flushLiveTranscript(id) {
        const capture = captures().get(id);
        return { segments: capture ? await drainLive(capture) : [] };
      },
    } satisfies RequestHandlers<typeof liveOperations>,
  };
}
