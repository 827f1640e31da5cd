import type { MessageListeners, RequestHandlers } from '../core/operation';
import type { PlatformWindow } from '../platform';
import type { captureOperations } from './operations';
import type { CaptureEnds } from './running/capture-ends';
import type { LiveNotes } from './running/live-notes';
import type { CaptureSessions } from './running/running-captures';
import type { FinishRecording } from './saving/save-capture';

type Parts = { captures: CaptureSessions; ends: CaptureEnds; finish: FinishRecording; liveNotes: LiveNotes };

/** What recorder windows send of a running capture, and how they end it. */
export function captureSessionRequests({ captures, ends, finish, liveNotes }: Parts) {
  return {
    beginRecording: (window, request) => captures.beginRecording(captures.asking(window), request),
    appendChunk: (_window, id, bytes) => captures.appendChunk(id, bytes),
    recordMicGap: (_window, id, phase, at) => captures.recordMicGap(id, phase, at),
    appendMicSpeech: (_window, id, startMs, endMs) => captures.appendMicSpeech(id, startMs, endMs),
    finishRecording: (_window, request) => finish.finishRecording(request),
    recorderDone: (window, recording) => ends.recorderDone(captures.asking(window), recording),
    cancelRecording: (window, id, options) => ends.cancelRecording(captures.asking(window), id, options),
    abortRecorder: (window) => ends.abortRecorder(captures.asking(window)),
    getLiveNotes: () => liveNotes.getLiveNotes(),
    setLiveNotes: (_window, notes) => liveNotes.setLiveNotes(notes),
    appendNoteSnapshot: (_window, request) => liveNotes.appendNoteSnapshot(request),
  } satisfies RequestHandlers<typeof captureOperations, PlatformWindow>;
}

export function captureSessionListeners({ captures }: Pick<Parts, 'captures'>) {
  return {
    recorderLog: (_window, event) => {
      if (event?.event) captures.recorderLog(event);
    },
  } satisfies MessageListeners<typeof captureOperations, PlatformWindow>;
}
