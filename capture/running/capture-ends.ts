import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { withTimeout } from '../../core/time-limit';
import type { Neighbours } from '../neighbours';
import type { CapturePush, RecorderState } from '../recorder/recorder-state';
import type { AiRecovery } from '../saving/recover-ai-captures';
import type { CaptureRecovery, How } from '../saving/recover-captures';
import type { FinishAiRecording } from '../saving/save-ai-capture';
import { awaitScreenshots } from './await-screenshots';
import type { SessionFate } from './capture-fate';
import type { CapturesSettled } from './captures-settled';
import { liveAiEntries } from './find-capture';
import type { InterruptionNotices } from './interruption-news';
import type { AiSession, CaptureSession, FoundSession } from './running-capture';
import type { RunningCaptures } from './running-captures';
import { fileSizeBytes, reportedLiveMs } from './screen-staging';
import type { Staging } from './staging-folder';

/** How long to wait for pending writes when a capture is cancelled. */
const WRITES_LIMIT_MS = 250;
/** The same before a capture is left for recovery. Quitting doesn't allow more time either. */
const WRITES_LIMIT_BEFORE_RECOVERY_MS = 2_000;
/** The same before a capture is deleted, because a late write would create its folder again. */
const WRITES_LIMIT_BEFORE_REMOVAL_MS = 8_000;

type Outside = {
  staging: Pick<Staging, 'remove'>;
  running: RunningCaptures;
  settled: Pick<CapturesSettled, 'storing' | 'waiting'>;
  recovery: Pick<CaptureRecovery, 'recoverOrphanScreenStagingDirs' | 'recoverBeforeQuitting' | 'isWaiting'>;
  aiRecovery: Pick<AiRecovery, 'recoverOrphanAiStagingDirs'>;
  state: Pick<RecorderState, 'mainWindow'>;
  bridge: { push: CapturePush };
  news: InterruptionNotices;
  finishAiRecording: FinishAiRecording;
  neighbours: Pick<Neighbours, 'stopCallNames' | 'recoverMeetings'>;
};

export type CaptureEnds = ReturnType<typeof createCaptureEnds>;

/** Saves, deletes or recovers captures that end without being saved by their recorder. */
export function createCaptureEnds(parts: Outside) {
  const { running, settled, recovery, news, state, bridge, neighbours } = parts;
  const { sessions } = running;
  const hasMedia = ({ media, unwritten }: CaptureSession) => unwritten.length > 0 || fileSizeBytes(media) > 0;
  /** Whether the capture is a meeting that is already in the list of meetings, which shows its state. */
  const isListed = (session: CaptureSession) => session.kind === 'meeting' && session.listed !== undefined;

  /**
   * Deletes a session and its files. Live transcription ends first, because its last words would create the folder
   * again.
   */
  async function deleteSession({ id, session }: FoundSession) {
    session.closing = true;
    session.ending = 'cancel';
    running.dropSession(id);
    neighbours.stopCallNames(id);
    // The media is deleted first, so that an interrupted removal leaves nothing to recover.
    if (existsSync(session.dir)) {
      await rm(session.media, { force: true });
      await parts.staging.remove(session.dir);
    }
  }

  async function discard({ id, session }: FoundSession) {
    const fate = running.fateOf('discarded', session, hasMedia(session));
    if (fate === 'left') {
      running.leaveForRecovery(session);
      news.notifyStagingKept(session);
    } else if (fate === 'deleted') {
      session.closing = true;
      session.ending = 'cancel';
      await withTimeout(session.writes, WRITES_LIMIT_BEFORE_REMOVAL_MS);
      if (session.kind === 'meeting') await awaitScreenshots(session);
      await deleteSession({ id, session });
    }
  }

  const writeLast = (left: CaptureSession[]) =>
    Promise.all(left.map((session) => withTimeout(running.writeMedia(session), WRITES_LIMIT_BEFORE_RECOVERY_MS)));

  /**
   * Moves what a recorder has left behind into the library, now or as soon as the disk has all of it. If that has to
   * wait, the user is told that nothing is lost.
   */
  async function bringIn(left: CaptureSession[]) {
    await writeLast(left);
    const recorded = left.filter(hasMedia);
    // Runs even if nothing was recorded, because earlier captures may find room on the disk now.
    await recovery.recoverOrphanScreenStagingDirs({ quietly: recorded.length === 0 });
    if (left.some(({ kind }) => kind === 'ai')) await parts.aiRecovery.recoverOrphanAiStagingDirs();
    await neighbours.recoverMeetings();
    const waiting = recorded.find((session) => !isListed(session) && recovery.isWaiting(session));
    if (waiting) news.notifyStagingKept(waiting);
    removeNoticeOnceSaved();
  }

  /** Removes the message about interrupted captures once all of them are in the library. */
  function removeNoticeOnceSaved() {
    const isInMemory = ({ closing, unwritten }: CaptureSession) => closing && unwritten.length > 0;
    if (settled.waiting.size === 0 && ![...sessions.values()].some(isInMemory)) news.notifyOver();
  }

  async function recoverAll(how: How = {}) {
    // Some of these captures may be gone, or belong to another account.
    settled.waiting.clear();
    await Promise.all([
      parts.aiRecovery.recoverOrphanAiStagingDirs(how),
      recovery.recoverOrphanScreenStagingDirs(how),
      neighbours.recoverMeetings(),
    ]);
    removeNoticeOnceSaved();
  }

  /** Recovers what earlier captures have left, at startup and when another account's files are opened. */
  async function recoverLeftovers() {
    await recoverAll();
    if (settled.waiting.size > 0) news.notifyWaiting();
  }

  /** Saves a capture for AI whose recorder doesn't. Errors are only logged, because the user has already been told. */
  async function salvage({ id, session }: FoundSession<AiSession>, reason: string) {
    const { timing, width, height, quality } = session;
    const capture = { id, durationMs: reportedLiveMs(timing), width, height, quality, title: 'AI capture' };
    try {
      const view = await parts.finishAiRecording(capture);
      if (!view) return;
      console.log('tavlo:', 'finished AI capture on stop', id);
      bridge.push(state.mainWindow, 'onRecordingFinished', view);
    } catch (error) {
      console.warn('tavlo: AI salvage finish failed', reason, error);
    }
  }

  return {
    /** Deletes a capture that the user discards. */
    async discardRecording(id: string): Promise<void> {
      const session = sessions.get(id);
      if (session) await settled.storing(() => discard({ id, session }));
    },

    /** Cancels captures that haven't begun to record. */
    async discardUnstartedSessions(): Promise<void> {
      for (const [id, session] of [...sessions]) {
        if (running.fateOf('called-off', session) === 'untouched') continue;
        // Encoders start before the recording does. What they send until then isn't worth keeping.
        const hadBegun = reportedLiveMs(session.timing) > 0;
        await withTimeout(session.writes, WRITES_LIMIT_MS);
        const fate = running.fateOf('called-off', session, hadBegun && hasMedia(session));
        if (fate === 'left') {
          running.leaveForRecovery(session);
          if (session.kind === 'ai') news.notifyStagingKept(session);
        } else if (fate === 'deleted') {
          await settled
            .storing(() => deleteSession({ id, session }))
            .catch((error) => console.warn('tavlo: a cancelled capture could not be removed', error));
        }
      }
    },

    /** Saves a capture for AI whose recorder was stopped from outside. */
    async salvageOpenAiSessions(reason: string): Promise<void> {
      const [found] = liveAiEntries(sessions);
      if (found) await settled.storing(() => salvage(found, reason));
    },

    /** Call this when the windows of a recorder have closed, before another one opens. */
    async recorderClosed({ byThemselves = false } = {}): Promise<void> {
      const hasFate = (fate: SessionFate) => (session: CaptureSession) =>
        running.fateOf('recorder-closed', session) === fate;
      const left = [...sessions.values()].filter(hasFate('left'));
      const toSave = liveAiEntries(sessions).filter(({ session }) => hasFate('saved')(session));
      running.endRecorder();
      const cutOff = [...left, ...toSave.map(({ session }) => session)].filter(({ closing }) => !closing);
      if (byThemselves && cutOff.some(hasMedia)) news.notifyStopped();
      for (const session of left) running.leaveForRecovery(session);
      await settled.storing(async () => {
        for (const found of toSave) await salvage(found, 'stop');
        await bringIn(left);
      });
    },

    bringIn,
    recoverLeftovers,

    /** Retries captures that wait for room or for the library's drive. The user already knows about them. */
    async recoverWaiting(): Promise<void> {
      if (settled.waiting.size > 0) await recoverAll({ quietly: true });
    },

    async writtenLate(session: CaptureSession): Promise<void> {
      news.notifyWritten();
      await bringIn([session]);
    },

    /** Ends running captures while the program quits, and saves them to the library if that is quick. */
    async leaveBeforeQuitting(): Promise<void> {
      const all = [...sessions.values()];
      for (const session of all) {
        if (running.fateOf('recorder-closed', session) !== 'untouched') running.leaveForRecovery(session);
      }
      await writeLast(all);
      if (all.some(({ writeError }) => writeError)) news.notifyEndLost();
      await recovery.recoverBeforeQuitting();
    },
  };
}
