import { accountChanged, type LibraryContext, stillBound } from '../account/library-context';
import type { MeetingSession } from '../capture/running/running-capture';
import { userError } from '../core/user-error';
import type { FinishMeetingRequest } from './finish-request';

/** The processing of one stored meeting. */
export type MeetingJob = {
  /** The meeting's, which need not be its session's. */
  id: string;
  sessionId: string;
  folder: string;
  session: MeetingSession;
  request: FinishMeetingRequest;
  /** Aborted when nobody wants the result any more. */
  signal: AbortSignal;
  /** To call before each write. Fails when the meeting is deleted or another account's library in use. */
  check: () => void;
};

export const DELETED = 'MEETING_DELETED';

type Start = Omit<MeetingJob, 'check' | 'signal'> & { leaving: AbortSignal; libraryContext: () => LibraryContext };

export function startJob({ leaving, libraryContext, ...job }: Start): MeetingJob {
  const context = libraryContext();
  return {
    ...job,
    signal: leaving,
    check() {
      if (leaving.aborted) throw userError(DELETED, 'Meeting not found.');
      if (!stillBound(libraryContext, context)) {
        throw accountChanged();
      }
    },
  };
}
