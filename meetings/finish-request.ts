/** What the recorder reports about a meeting when it stops. */
export type FinishMeetingRequest = {
  /** The session's id. */
  id: string;
  /** Recorded time, without the pauses. */
  durationMs?: number;
  title?: string;
  calendarProvider?: string;
  calendarEventId?: string;
  joinUrl?: string;
  attendees?: string[];
};
