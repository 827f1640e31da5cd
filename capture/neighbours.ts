import type { RecordingQuality } from '../core/settings-values';
import { userError } from '../core/user-error';
import type { MeetingView } from '../library/meeting-view';
import type { RecordingView } from '../library/recording-view';
import type { CaptureSession } from './running/running-capture';

/** A Capture-for-AI session that is saved although its recorder did not ask for it. */
type AiCapture = Pick<CaptureSession, 'width' | 'height' | 'quality'> & {
  id: string;
  durationMs: number;
  title: string;
};

/** What a capture means to the subsystems around it. Where one is not there yet, nothing happens. */
export type Neighbours = {
  refreshAdGuard: () => void;
  /** Runs the summaries that waited for the end of a capture. */
  drainAiQueue: () => Promise<unknown>;
  /** Has notes, title and tags written for a recording whose transcript is there. Nobody waits for them. */
  summariseRecording: (recordingId: string) => void;

  meetingStopped: () => void;
  notifyMeetingUpdated: (meeting: MeetingView) => void;
  /** Ends the search for names in the window of a call. */
  stopCallNames: (sessionId: string) => unknown;
  publishLiveTranscripts: () => void;

  /** Settles once the speech tools that a capture for AI may need are on the disk. */
  awaitCaptureReady: () => Promise<{ ok: boolean; error?: string }>;
  /** Opens a Capture-for-AI session and answers its id. */
  openAiSession: (quality: RecordingQuality) => Promise<string>;
  /** Saves one as its recorder would; null when that is not possible. */
  finishAiCapture: (capture: AiCapture) => Promise<RecordingView | null>;
};

export const NO_NEIGHBOURS: Neighbours = {
  refreshAdGuard: () => {},
  drainAiQueue: async () => {},
  summariseRecording: () => {},
  meetingStopped: () => {},
  notifyMeetingUpdated: () => {},
  stopCallNames: () => {},
  publishLiveTranscripts: () => {},
  awaitCaptureReady: async () => ({ ok: true }),
  openAiSession: async () => {
    throw userError('NOT_AVAILABLE', 'This is not available in this version of Tavlo.');
  },
  finishAiCapture: async () => null,
};
