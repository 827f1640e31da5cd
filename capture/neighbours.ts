import type { MeetingView } from '../library/meeting-view';

/** What captures need from the subsystems around them. */
export type Neighbours = {
  /** Pauses the ads, and checks whether the user has switched the hosted AI off on another computer. */
  recorderHasOpened: () => void;
  /** Starts writing notes, title and tags for a transcribed recording, without waiting for them. */
  summariseRecording: (recordingId: string) => void;

  meetingStopped: () => void;
  /** Returns the display that shows the user's call, or an empty string if it isn't known. */
  callDisplay: () => Promise<string>;
  notifyMeetingUpdated: (meeting: MeetingView) => void;
  /** Recovers meetings whose recorders closed without saving them. */
  recoverMeetings: () => Promise<void>;
  /** Stops looking for participants' names in a call's window. */
  stopCallNames: (sessionId: string) => unknown;
  publishLiveTranscripts: () => void;

  /** Resolves once the speech tools that a capture for AI needs are installed. */
  awaitCaptureReady: () => Promise<{ ok: boolean; error?: string }>;
};
