import { existsSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isAccountUnchanged, type LibraryContext } from '../account/library-context';
import { isMeetingNotes } from '../ai/notes-document';
import { mayRecover } from '../capture/running/capture-fate';
import type { CapturesSettled } from '../capture/running/captures-settled';
import type { MeetingSession, SessionMap } from '../capture/running/running-capture';
import { liveNotesPath, readMicSpeech, reportedLiveMs } from '../capture/running/screen-staging';
import { belongsToOthers, isAbandoned, type Staging, wasStagedInPrivate } from '../capture/running/staging-folder';
import { noteShotsIn } from '../capture/saving/capture-notes';
import { createSerialQueue } from '../core/serial-queue';
import { statOf } from '../library/folders';
import { isFilledFile } from '../library/media/ffmpeg';
import { chooseDurationMs, probeDurationMs } from '../library/media/media-tools';
import { meetingMediaIn } from '../library/meeting-folders';
import type { Meeting } from '../library/meeting-row';
import type { MeetingView } from '../library/meeting-view';
import type { FinishMeetingRequest } from './finish-request';
import type { PendingFinishes } from './meeting-finish-pending';
import { readState } from './meeting-processing-state';
import type { MeetingRecords } from './meeting-records';
import { openMeeting } from './meeting-session';
import { listMeetingStagingDirs, type StagedMeeting } from './meeting-staging';
import { dropStagedPictures, type SaveMeeting } from './save-meeting';

type Outside = {
  staging: Pick<Staging, 'roots' | 'remove'>;
  sessions: SessionMap;
  dropSession: (id: string) => void;
  settled: Pick<CapturesSettled, 'recovering'>;
  libraryContext: () => LibraryContext;
  isPrivateMode: () => boolean;
  records: MeetingRecords;
  pending: PendingFinishes;
  saveMeeting: SaveMeeting;
  /** Encrypts the recording of a meeting; never fails. */
  protectMedia: (folder: string) => Promise<void>;
  notifyMeetingUpdated: (meeting: MeetingView) => void;
  /** Processes a meeting that is now in its folder. */
  goOn: (meeting: MeetingView, session: MeetingSession, request: FinishMeetingRequest) => void;
};

/** Recovers meetings whose recording was interrupted. They are then processed like any other. */
export function createRecoverMeetings({ staging, sessions, libraryContext, records, pending, ...parts }: Outside) {
  const inTurn = createSerialQueue();
  let underWay: { id: string; session: MeetingSession } | null = null;

  /** A session that is still in memory knows more than the files in the staging folder. */
  async function sessionOf(
    { id, dir, meta, media }: StagedMeeting,
    context: LibraryContext,
    listed: Meeting | null,
  ): Promise<MeetingSession> {
    const left = openMeeting(sessions, id);
    if (left) return left;
    const startedAt = Date.parse(meta.startedAt ?? '') || statOf(dir)?.birthtimeMs || Date.now();
    return {
      kind: 'meeting',
      context,
      closing: true,
      dir,
      media: inFolder(listed, media) || media,
      writes: Promise.resolve(),
      unwritten: [],
      screenshots: Promise.resolve(),
      mime: meta.mime ?? '',
      video: meta.video === true,
      startedAt: new Date(startedAt).toISOString(),
      titleHint: meta.titleHint ?? '',
      calendarProvider: meta.calendarProvider ?? 'manual',
      calendarEventId: meta.calendarEventId ?? '',
      joinUrl: meta.joinUrl ?? '',
      joinKind: meta.joinKind ?? '',
      attendees: meta.attendees ?? [],
      localName: meta.localName ?? '',
      ...(listed && { completes: { id: listed.id, folder: listed.folder_path } }),
      micSpeech: readMicSpeech(dir),
      userNotes: await readFile(liveNotesPath(dir), 'utf8').catch(() => ''),
      noteShots: await noteShotsIn(dir, id),
      isPrivate: wasStagedInPrivate(dir) ?? parts.isPrivateMode(),
    };
  }

  async function recover(entry: StagedMeeting, context: LibraryContext, listed: Meeting | null) {
    const { id, media } = entry;
    const session = await sessionOf(entry, context, listed);
    underWay = { id, session };
    const isInFolder = session.media !== media;
    const durationMs =
      (isInFolder && listed?.duration_ms) ||
      chooseDurationMs(reportedLiveMs(session.timing ?? entry.timing), await probeDurationMs(media));
    session.endedAt = new Date(Date.parse(session.startedAt) + durationMs).toISOString();
    const saved = await parts.saveMeeting.saveLeft(id, session, { id, durationMs });
    const { id: meetingId, folder_path } = saved;
    await parts.protectMedia(folder_path);
    // The processing can take hours, and this one isn't encrypted.
    if (isInFolder && meetingMediaIn(folder_path)) await rm(media, { force: true });
    parts.dropSession(id);
    parts.goOn(saved, session, { id: meetingId, durationMs });
    const meeting = await records.findMeeting(meetingId, folder_path);
    if (meeting) parts.notifyMeetingUpdated(await records.mapMeeting(meeting));
    console.log('tavlo: recovered an interrupted meeting', id);
  }

  async function settle(entry: StagedMeeting, context: LibraryContext) {
    const { dir, meta, media } = entry;
    if (meta.stash) {
      const { id, folder } = meta.stash;
      if (!pending.load(id) || readState(folder)?.status === 'ready') return staging.remove(dir);
      // The meeting's folder has everything. The staging folder stays, because the live captions may still help with
      // the processing.
      await parts.protectMedia(folder);
      if (media && meetingMediaIn(folder)) await rm(media, { force: true });
      await dropStagedPictures(dir, folder);
      return;
    }
    if (media) {
      const meeting = await records.findRecorded(meta.listed?.id ?? entry.id, meta.startedAt);
      if (!meeting || !isFinished(meeting)) return recover(entry, context, meeting);
      // If the drive with the whole meeting is away, the staged part is kept.
      if (existsSync(meeting.folder_path)) await staging.remove(dir);
      return;
    }
    if (isAbandoned(dir) && !existsSync(join(dir, 'live-transcript.txt'))) await staging.remove(dir);
  }

  async function triage(wanted?: string) {
    const context = libraryContext();
    for (const entry of staging.roots().flatMap(listMeetingStagingDirs)) {
      await nextTurn();
      if (!isAccountUnchanged(libraryContext, context)) return;
      if (wanted && ![entry.id, entry.meta.listed?.id].includes(wanted)) continue;
      if (!existsSync(entry.dir) || belongsToOthers(entry.dir, context.accountId)) continue;
      if (!mayRecover(sessions.get(entry.id))) continue;
      await parts.settled.recovering(entry.dir, 'tavlo: an interrupted meeting could not be recovered', () =>
        settle(entry, context).finally(() => {
          underWay = null;
        }),
      );
    }
  }

  return {
    /** Runs one recovery at a time. With an id, only for that meeting. */
    recoverOrphanMeetingStagingDirs: (meetingId?: string): Promise<void> =>
      inTurn(() => triage(meetingId)).catch((error) => console.warn('tavlo: meeting staging recovery', error)),

    /** Whether a meeting is being recovered. Until that ends, it must not be processed, or marked as interrupted. */
    isRecovering: (meetingId: string) =>
      underWay !== null && [underWay.id, underWay.session.listed?.id].includes(meetingId),
  };
}

/**
 * Returns the recording in the meeting's folder, if there is one. That one is always complete, while the staged one may
 * be half a recording from a backup.
 */
function inFolder(meeting: Meeting | null, staged: string): string {
  const path = meeting && !isMeetingNotes(meeting) ? join(meeting.folder_path, basename(staged)) : '';
  return isFilledFile(path) ? path : '';
}

/** Whether a meeting is fully processed. Earlier versions and phones don't note this, so its files have to show it. */
function isFinished({ folder_path: folder, transcript }: Meeting): boolean {
  const state = readState(folder);
  return state ? state.status === 'ready' : transcript !== '' || meetingMediaIn(folder) !== '';
}
