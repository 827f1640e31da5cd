import type { Catalogue } from '../library/catalogue/catalogue';
import type { RecordingView } from '../library/recording-view';
import type { Recordings } from '../library/recordings';
import type { StorageSettings } from '../library/storage';
import type { Notifications } from '../platform';
import { notificationIconPath } from '../platform/icons';
import { captureSessionListeners, captureSessionRequests } from './capture-requests';
import type { CapturePush, RecorderState } from './recorder/recorder-state';
import type { RecorderStatus } from './recorder/recorder-status';
import { type CaptureEndHooks, createCaptureEnds } from './running/capture-ends';
import { createCapturesSettled } from './running/captures-settled';
import { createLiveNotes, type LiveNotesOutside } from './running/live-notes';
import { createCaptureSessions, type LiveLane } from './running/running-captures';
import { createCaptureNotes } from './saving/capture-notes';
import { createLibraryTakes } from './saving/move-into-library';
import { createCaptureRecovery } from './saving/recover-captures';
import { type AfterCapture, createFinishRecording } from './saving/save-capture';

export type CapturesParts = {
  state: Pick<RecorderState, 'mainWindow' | 'toolbarWindow' | 'recordingLive'>;
  bridge: { push: CapturePush };
  notifications: Pick<Notifications, 'show'>;
  catalogue: Pick<Catalogue, 'get' | 'run'>;
  recordings: Pick<Recordings, 'mapRecording' | 'namedVideoKey'>;
  settings: () => StorageSettings;
  /** Whose library is in use. */
  libraryContext: () => { accountId: string };
  /** Whether a recorder is open or about to open. */
  recorderIsUp: () => boolean;
  broadcastRecorderStatus: (status: RecorderStatus) => void;
  /** Encrypts a finished file in place where that is on; never fails. */
  protectAtRest?: (path: string) => Promise<void>;
  /** Runs an edit of a recording's notes when no other is under way. */
  inNotesTurn?: <Result>(recordingId: string, edit: () => Promise<Result>) => Promise<Result>;
  live?: Partial<LiveLane>;
  after?: Partial<AfterCapture>;
} & Pick<CaptureEndHooks, 'closeRecorderWindows' | 'isMediaRecording' | 'mediaStarted' | 'refreshControls'> &
  Pick<CaptureEndHooks, 'notifyRecordingCancelled'> &
  Partial<Pick<CaptureEndHooks, 'stopCallNames' | 'finishAiTake'>> &
  Pick<LiveNotesOutside, 'captureRecordedScreenStill' | 'flashCaptureEdges'>;

export type Captures = ReturnType<typeof createCaptures>;

/** Everything about captures between their recorder and the library, joined. */
export function createCaptures(parts: CapturesParts) {
  const { state, bridge, recorderIsUp } = parts;
  const showRecordingFinished = (recording: RecordingView | null) =>
    bridge.push(state.mainWindow, 'onRecordingFinished', recording);

  const settled = createCapturesSettled({ recorderIsUp });
  const captures = createCaptureSessions(parts);
  const takes = createLibraryTakes(parts);
  const notes = createCaptureNotes({
    ...parts,
    onUpdated: (recording) => bridge.push(state.mainWindow, 'onRecordingUpdated', recording),
  });
  const joined = { ...parts, captures, settled, takes, notes, showRecordingFinished };

  const finish = createFinishRecording(joined);
  const recovery = createCaptureRecovery(joined);
  const ends = createCaptureEnds({
    ...joined,
    hasRecorder: () => state.recordingLive || state.toolbarWindow !== null,
    tellMainWindow: (status) => bridge.push(state.mainWindow, 'onRecorderStatus', status),
    notify: (title, body) => parts.notifications.show({ title, body, iconPath: notificationIconPath() }),
  });
  const liveNotes = createLiveNotes({
    ...joined,
    showLiveNotes: (text) => bridge.push(state.mainWindow, 'onLiveNotes', text),
    showNoteShot: (shot) => bridge.push(state.mainWindow, 'onLiveNoteShot', shot),
  });

  return {
    ...captures,
    ...ends,
    ...recovery,
    keepCaptureNotes: notes.keepCaptureNotes,
    storing: settled.storing,
    /** Settles when no recorder is open and nothing of a capture is left to be stored. */
    whenCapturesSettled: settled.whenCapturesSettled,
    requests: captureSessionRequests({ captures, finish, ends, liveNotes }),
    listeners: captureSessionListeners({ captures }),
  };
}
