import type { Neighbours } from '../capture/neighbours';
import type { SessionCaptions } from '../capture/running/running-captures';
import type { AfterCapture } from '../capture/saving/save-capture';

/** Replaces the parts of the program around a capture with ones that do nothing. */
export const NO_NEIGHBOURS: Neighbours = {
  recorderHasOpened: () => {},
  summariseRecording: () => {},
  meetingStopped: () => {},
  callDisplay: async () => '',
  notifyMeetingUpdated: () => {},
  recoverMeetings: async () => {},
  stopCallNames: () => {},
  publishLiveTranscripts: () => {},
  awaitCaptureReady: async () => ({ ok: true }),
};

/** Live transcription that does nothing. */
export const NO_LIVE_LANE: SessionCaptions = {
  dropLive: () => {},
  releaseLiveHold: () => {},
  drainLive: async () => [],
};

export const NOTHING_AFTER_CAPTURE: AfterCapture = {
  enqueueLibraryMp4: () => {},
  expectTranscript: () => {},
  settleScreenCapture: () => {},
  settleAiFolder: () => {},
  speechToolsReady: () => false,
  noteCompletedCapture: () => {},
};
