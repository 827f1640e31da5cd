import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { inBackground } from '../../core/in-background';
import type { RecordingView } from '../../library/recording-view';
import type { RecorderStatus } from '../recorder/recorder-status';
import { awaitSessionQueue, withTimeout } from './bounded-wait';
import type { CapturesSettled } from './captures-settled';
import { liveAiEntries } from './find-capture';
import type { CaptureSession, FoundSession } from './running-capture';
import type { Asking, CaptureSessions } from './running-captures';
import { reportedLiveMs, sizeOf } from './screen-staging';
import { removeStagingFolder } from './staging-folder';

/** Pieces that are still on their way when a capture is called off. */
const CHAIN_LIMIT_MS = 250;

const INTERRUPTED_TAKE =
  'Capture for AI was interrupted. The audio is still on disk and will be recovered on the next launch.';
const INTERRUPTED_RECORDING =
  'Recording was interrupted. It is still on disk and will be recovered on the next launch.';

/** A Capture-for-AI take that is saved although its recorder did not ask for it. */
export type AiTake = Pick<CaptureSession, 'width' | 'height' | 'quality'> & {
  id: string;
  durationMs: number;
  title: string;
};

export type CaptureEndHooks = {
  /** Closes the recorder's windows and ends the live state; `recorderClosed` runs on the way. */
  closeRecorderWindows: () => unknown;
  /** Whether the recorder records now, pauses included. */
  isMediaRecording: () => boolean;
  /** A recorder is live, or has a window. */
  hasRecorder: () => boolean;
  /** A cancel that was pressed while recording began becomes a stop. */
  mediaStarted: () => unknown;
  /** Without windows that close, nobody else tells shortcuts and tray that nothing is recorded. */
  refreshControls: () => unknown;
  /** "Recording cancelled", once for each capture. */
  notifyRecordingCancelled: () => unknown;
  tellMainWindow: (status: RecorderStatus) => unknown;
  showRecordingFinished: (recording: RecordingView) => unknown;
  notify: (title: string, body: string) => unknown;
  /** Ends the search for names in the window of a call. */
  stopCallNames: (sessionId: string) => unknown;
  /** Saves a take as its recorder would; null when that is not possible. */
  finishAiTake: (take: AiTake) => Promise<RecordingView | null>;
};

const NO_HOOKS: CaptureEndHooks = {
  closeRecorderWindows: () => {},
  isMediaRecording: () => false,
  hasRecorder: () => false,
  mediaStarted: () => {},
  refreshControls: () => {},
  notifyRecordingCancelled: () => {},
  tellMainWindow: () => {},
  showRecordingFinished: () => {},
  notify: () => {},
  stopCallNames: () => {},
  finishAiTake: async () => null,
};

type Outside = {
  captures: CaptureSessions;
  settled: Pick<CapturesSettled, 'storing'>;
} & Partial<CaptureEndHooks>;

export type CaptureEnds = ReturnType<typeof createCaptureEnds>;

/** All the ways in which a capture ends without being finished by its recorder. */
export function createCaptureEnds({ captures, settled, ...given }: Outside) {
  const hooks = { ...NO_HOOKS, ...given };
  const { sessions } = captures;
  const hasMedia = ({ staging }: CaptureSession) => sizeOf(staging) > 0;

  const quietly = (work: () => unknown) => inBackground('tavlo: could not tell of an interrupted capture', work);

  function notifyInterrupted(text: string, folder: string) {
    console.log('tavlo:', text, folder);
    quietly(() => hooks.tellMainWindow({ phase: 'error', error: text }));
    quietly(() => hooks.notify('Tavlo', text));
  }

  const notifyAiStagingKept = (folder: string) => notifyInterrupted(INTERRUPTED_TAKE, folder);

  /** Live transcription goes first: its last words would bring the folder back. */
  async function deleteSession({ id, session }: FoundSession) {
    session.closing = true;
    session.ending = 'cancel';
    captures.dropSession(id);
    hooks.stopCallNames(id);
    captures.live.removeLiveWork(session);
    // The media goes before the rest, so that nothing can be recovered of a removal that is cut off.
    if (session.dir && existsSync(session.dir)) {
      await rm(session.staging, { force: true });
      await removeStagingFolder(session.dir);
    }
  }

  // --- Cancelled by its recorder ------------------------------------------------------------------------------------

  async function discard({ id, session }: FoundSession) {
    if (captures.fateOf('discarded', session, hasMedia(session)) === 'untouched') return;
    session.closing = true;
    session.ending = 'cancel';
    if (session.audioQueue) await session.audioQueue;
    await awaitSessionQueue(session);
    if (captures.fateOf('discarded', { ...session, ending: undefined }, hasMedia(session)) === 'left') {
      console.log('tavlo: keeping AI staging after cancel', session.dir);
      captures.dropSession(id);
      notifyAiStagingKept(session.dir);
    } else await deleteSession({ id, session });
  }

  async function cancelRecording(
    asking: Asking,
    id: string,
    { keepWindows = false }: { keepWindows?: boolean } = {},
  ): Promise<void> {
    const session = sessions.get(id);
    try {
      if (session) await settled.storing(() => discard({ id, session }));
    } finally {
      // Meanwhile another recorder may have opened, and its windows are not ours to close.
      if (!keepWindows && captures.isOpenRecorder(asking)) await hooks.closeRecorderWindows();
    }
  }

  // --- Left by its recorder -----------------------------------------------------------------------------------------

  async function salvage({ id, session }: FoundSession, reason: string) {
    const { shots = [], width, height, quality } = session;
    if (!hasMedia(session) && shots.length === 0) return deleteSession({ id, session });
    const durationMs = shots.length > 0 ? 0 : reportedLiveMs(session.timing);
    try {
      const view = await hooks.finishAiTake({ id, durationMs, width, height, quality, title: 'AI capture' });
      if (view) {
        console.log('tavlo:', 'finished AI capture on stop', id);
        hooks.showRecordingFinished(view);
        return;
      }
    } catch (error) {
      console.warn('tavlo: AI salvage finish failed', reason, error);
    }
    console.log('tavlo: keeping AI staging after', reason, session.dir);
    notifyAiStagingKept(session.dir);
    captures.dropSession(id);
  }

  /** Saves a Capture-for-AI take whose recorder is told to stop from outside. */
  async function salvageOpenAiSessions(reason: string): Promise<void> {
    const [take] = liveAiEntries(sessions).filter(({ session }) => !session.closing && !session.ending);
    if (take) await settled.storing(() => salvage(take, reason));
  }

  return {
    notifyAiStagingKept,
    salvageOpenAiSessions,
    cancelRecording,

    /** The recorder gives up. What it has staged stays for the recovery. */
    async abortRecorder(asking: Asking): Promise<true> {
      await salvageOpenAiSessions('stop');
      if (captures.isOpenRecorder(asking)) await hooks.closeRecorderWindows();
      return true;
    },

    /** The recorder has its recording, and the user gets to see it. */
    async recorderDone(asking: Asking, recording: RecordingView): Promise<true> {
      if (captures.isOpenRecorder(asking)) await hooks.closeRecorderWindows();
      hooks.showRecordingFinished(recording);
      return true;
    },

    /**
     * To call whenever the windows of a recorder have closed, before another one opens. `unexpectedly` when nobody had
     * asked for it: the user then hears what became of the recording.
     */
    async recorderClosed({ unexpectedly = false } = {}): Promise<void> {
      const fates = [...sessions].map(([id, session]) => ({
        id,
        session,
        fate: captures.fateOf('recorder-closed', session),
      }));
      captures.endRecorder();
      for (const { session, fate } of fates) {
        if (fate !== 'left') continue;
        captures.leaveForRecovery(session);
        if (unexpectedly && hasMedia(session)) notifyInterrupted(INTERRUPTED_RECORDING, session.dir);
      }
      for (const { id, session, fate } of fates) {
        if (fate === 'saved') await settled.storing(() => salvage({ id, session }, 'stop'));
      }
    },

    // --- Called off by the user -------------------------------------------------------------------------------------

    discardUnstartedSessions,

    /** Calls off a capture that is still opening or counting down. */
    async cancelUnstartedCapture(): Promise<void> {
      if (hooks.isMediaRecording()) {
        await hooks.mediaStarted();
        return;
      }
      await discardUnstartedSessions();
      await (hooks.hasRecorder() ? hooks.closeRecorderWindows() : hooks.refreshControls());
      quietly(() => hooks.notifyRecordingCancelled());
    },
  };

  async function discardUnstartedSessions(): Promise<void> {
    for (const [id, session] of [...sessions]) {
      if (captures.fateOf('called-off', session) === 'untouched') continue;
      await withTimeout(session.queue, CHAIN_LIMIT_MS);
      const fate = captures.fateOf('called-off', session, hasMedia(session));
      if (fate === 'left') {
        captures.leaveForRecovery(session);
        if (session.ai) notifyAiStagingKept(session.dir);
      } else if (fate === 'deleted') {
        await settled
          .storing(() => deleteSession({ id, session }))
          .catch((error) => console.warn('tavlo: a cancelled capture could not be removed', error));
      }
    }
  }
}
