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
  /**
   * Runs a step of the actual work. If the program ends meanwhile, the step may be the cause, and counts as a failed
   * attempt. Waiting for other recordings belongs outside of it.
   */
  step: <Result>(work: () => Promise<Result>) => Promise<Result>;
};
