import type { MeetingSession } from '../capture/running/running-capture';
import type { Meeting } from '../library/meeting-row';
import type { Hold } from '../library/run-work';
import type { FinishMeetingRequest } from './finish-request';

/** The processing of one stored meeting. */
export type MeetingJob = Pick<Hold<Meeting>, 'context' | 'signal' | 'check'> & {
  /** The meeting's id, which can differ from the session's. */
  id: string;
  sessionId: string;
  folder: string;
  session: MeetingSession;
  request: FinishMeetingRequest;
  /** Call this before each step of the actual work. If the program ends after that, the work may be the cause. */
  begins: () => void;
};
