import type { RecordingQuality } from '../core/settings-values';
import { userError } from '../core/user-error';
import type { MeetingView } from '../library/meeting-view';
import type { RecordingView } from '../library/recording-view';
import type { TranscriptSegment } from '../speech/transcript-segment';
import type { CaptureSession } from './running/running-capture';

/** A Capture-for-AI session that is saved although its recorder did not ask for it. */
export type AiCapture = Pick<CaptureSession, 'width' | 'height' | 'quality'> & {
  id: string;
  durationMs: number;
  title: string;
};

/** What was said in a recording, and what the user noted on it. */
export type WrittenCapture = {
  id: string;
  title: string;
  /** Empty when nobody said anything. */
  transcript: string;
  segments: TranscriptSegment[];
  userNotes: string;
};

/** What a capture means to the subsystems around it. Where one is not there yet, nothing happens. */
export type Neighbours = {
  refreshAdGuard: () => void;
  /** Runs the summaries that waited for the end of a capture. */
  drainAiQueue: () => Promise<unknown>;
  /** Writes the summary of a new capture into its notes, above those of the user. */
  fillCaptureSummary: (capture: WrittenCapture) => Promise<unknown>;
  /** The same through the queue, which outlives the program. */
  queueCaptureSummary: (capture: WrittenCapture) => Promise<unknown>;
  /** A title in the place of one that says nothing; null when the present one is to stay. */
  suggestTitle: (capture: WrittenCapture) => Promise<string | null>;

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
  fillCaptureSummary: async () => {},
  queueCaptureSummary: async () => {},
  suggestTitle: async () => null,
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
