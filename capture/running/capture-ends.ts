import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { inBackground } from '../../core/in-background';
import { withTimeout } from '../../core/time-limit';
import type { RecordingView } from '../../library/recording-view';
import type { Notifications } from '../../platform';
import { notificationIconPath } from '../../platform/icons';
import type { Neighbours } from '../neighbours';
import type { CapturePush, RecorderState } from '../recorder/recorder-state';
import type { CaptureRecovery } from '../saving/recover-captures';
import { awaitSessionQueue } from './await-screenshots';
import type { SessionFate } from './capture-fate';
import type { CapturesSettled } from './captures-settled';
import { liveAiEntries } from './find-capture';
import type { CaptureSession, FoundSession } from './running-capture';
import type { RunningCaptures } from './running-captures';
import { reportedLiveMs, sizeOf } from './screen-staging';
import type { Staging } from './staging-folder';

/** Pieces that are still on their way when a capture is called off. */
const CHAIN_LIMIT_MS = 250;

const INTERRUPTED_AI_CAPTURE =
  'Capture for AI was interrupted. The audio is still on disk and will be recovered on the next launch.';
const INTERRUPTED_CAPTURE = 'Recording was interrupted. It is still on disk and will be recovered on the next launch.';

type Outside = {
  staging: Pick<Staging, 'remove'>;
  running: RunningCaptures;
  settled: Pick<CapturesSettled, 'storing'>;
  recovery: Pick<CaptureRecovery, 'recoverOrphanScreenStagingDirs' | 'recoverBeforeQuitting' | 'isWaiting'>;
  state: Pick<RecorderState, 'mainWindow'>;
  bridge: { push: CapturePush };
  notifications: Pick<Notifications, 'show'>;
  neighbours: Pick<Neighbours, 'stopCallNames' | 'finishAiCapture'>;
};

export type CaptureEnds = ReturnType<typeof createCaptureEnds>;

/** What becomes of captures that end without being saved by their recorder. */
export function createCaptureEnds(parts: Outside) {
  const { running, settled, recovery, state, bridge, neighbours } = parts;
  const { sessions } = running;
  const hasMedia = ({ staging }: CaptureSession) => sizeOf(staging) > 0;

  const quietly = (work: () => unknown) => inBackground('tavlo: could not tell of an interrupted capture', work);

  function notifyInterrupted(text: string, folder: string) {
    console.log('tavlo:', text, folder);
    quietly(() =>
      bridge.push(state.mainWindow, 'onRecorderStatus', { phase: 'error', error: text, interrupted: true }),
    );
    quietly(() => parts.notifications.show({ title: 'Tavlo', body: text, iconPath: notificationIconPath() }));
  }

  const notifyAiStagingKept = (folder: string) => notifyInterrupted(INTERRUPTED_AI_CAPTURE, folder);

  /** Live transcription goes first: its last words would bring the folder back. */
  async function deleteSession({ id, session }: FoundSession) {
    session.closing = true;
    session.ending = 'cancel';
    running.dropSession(id);
    neighbours.stopCallNames(id);
    running.live.removeLiveWork(session);
    // The media goes before the rest, so that nothing can be recovered of a removal that is cut off.
    if (session.dir && existsSync(session.dir)) {
      await rm(session.staging, { force: true });
      await parts.staging.remove(session.dir);
    }
  }

  async function discard({ id, session }: FoundSession) {
    if (running.fateOf('discarded', session, hasMedia(session)) === 'untouched') return;
    session.closing = true;
    session.ending = 'cancel';
    if (session.audioQueue) await session.audioQueue;
    await awaitSessionQueue(session);
    if (running.fateOf('discarded', { ...session, ending: undefined }, hasMedia(session)) === 'left') {
      console.log('tavlo: keeping AI staging after cancel', session.dir);
      running.dropSession(id);
      notifyAiStagingKept(session.dir);
    } else await deleteSession({ id, session });
  }

  /** What a recorder has left goes into the library at once. Where that fails, the user hears that it is not lost. */
  async function bringIn(left: CaptureSession[]) {
    const recorded = left.filter(hasMedia);
    // Also without any: what could not be saved the last time may find room by now.
    await recovery.recoverOrphanScreenStagingDirs({ quietly: recorded.length === 0 });
    const waiting = recorded.find(recovery.isWaiting);
    if (waiting) notifyInterrupted(INTERRUPTED_CAPTURE, waiting.dir);
  }

  async function salvage({ id, session }: FoundSession, reason: string) {
    const { shots = [], width, height, quality } = session;
    if (!hasMedia(session) && shots.length === 0) return deleteSession({ id, session });
    const durationMs = shots.length > 0 ? 0 : reportedLiveMs(session.timing);
    try {
      const capture = { id, durationMs, width, height, quality, title: 'AI capture' };
      const view: RecordingView | null = await neighbours.finishAiCapture(capture);
      if (view) {
        console.log('tavlo:', 'finished AI capture on stop', id);
        bridge.push(state.mainWindow, 'onRecordingFinished', view);
        return;
      }
    } catch (error) {
      console.warn('tavlo: AI salvage finish failed', reason, error);
    }
    console.log('tavlo: keeping AI staging after', reason, session.dir);
    notifyAiStagingKept(session.dir);
    running.dropSession(id);
  }

  return {
    notifyAiStagingKept,

    /** The user throws this capture away. */
    async discardRecording(id: string): Promise<void> {
      const session = sessions.get(id);
      if (session) await settled.storing(() => discard({ id, session }));
    },

    /** Calls off what has not begun to record. */
    async discardUnstartedSessions(): Promise<void> {
      for (const [id, session] of [...sessions]) {
        if (running.fateOf('called-off', session) === 'untouched') continue;
        // Encoders begin before the recording does, and what they send until then is nothing that anybody wants back.
        const hadBegun = reportedLiveMs(session.timing) > 0;
        await withTimeout(session.queue, CHAIN_LIMIT_MS);
        const fate = running.fateOf('called-off', session, hadBegun && hasMedia(session));
        if (fate === 'left') {
          running.leaveForRecovery(session);
          if (session.ai) notifyAiStagingKept(session.dir);
        } else if (fate === 'deleted') {
          await settled
            .storing(() => deleteSession({ id, session }))
            .catch((error) => console.warn('tavlo: a cancelled capture could not be removed', error));
        }
      }
    },

    /** Saves a capture for AI whose recorder is told to stop from outside. */
    async salvageOpenAiSessions(reason: string): Promise<void> {
      const [found] = liveAiEntries(sessions).filter(({ session }) => !session.closing && !session.ending);
      if (found) await settled.storing(() => salvage(found, reason));
    },

    /** To call whenever the windows of a recorder have closed, before another one opens. */
    async recorderClosed(): Promise<void> {
      const open = [...sessions].map(([id, session]) => ({ id, session }));
      const withFate = (fate: SessionFate) =>
        open.filter(({ session }) => running.fateOf('recorder-closed', session) === fate);
      const [left, toSave] = [withFate('left'), withFate('saved')];
      running.endRecorder();
      for (const { session } of left) running.leaveForRecovery(session);
      await settled.storing(async () => {
        for (const found of toSave) await salvage(found, 'stop');
        await bringIn(left.map(({ session }) => session));
      });
    },

    bringIn,

    /** While the program is quitting: what still runs ends here, and comes into the library if that is quick. */
    async leaveBeforeQuitting(): Promise<void> {
      for (const session of sessions.values()) {
        if (running.fateOf('recorder-closed', session) === 'untouched') continue;
        running.leaveForRecovery(session);
        await withTimeout(session.queue, CHAIN_LIMIT_MS);
      }
      await recovery.recoverBeforeQuitting();
    },
  };
}
