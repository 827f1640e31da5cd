import { existsSync } from 'node:fs';
import { stringOrEmpty } from '../core/unchecked-values';
import { userError } from '../core/user-error';
import type { MeetingRecovery, MeetingView } from '../library/meeting-view';
import { type MeetingRecord, readMeetingMeta, writeMeetingMeta } from '../library/sidecar';

/** How far the processing of a recorded meeting has got. This is stored in `meeting.json`, so it survives a restart. */

export const STATUS = { processing: 'processing', failed: 'failed', ready: 'ready' } as const;

type ProcessingState = {
  status: keyof typeof STATUS;
  /** A sentence for the user, when it has failed. */
  error: string;
  recovery: MeetingRecovery[];
  updatedAt: string;
};

/** Null for a meeting that was never processed here. */
export function readProcessingState(meta: Readonly<MeetingRecord> | null): ProcessingState | null {
  const status = Object.values(STATUS).find((known) => known === meta?.processingStatus);
  if (!meta || !status) return null;
  const { processingError, processingRecovery, processingUpdatedAt } = meta;
  return {
    status,
    error: stringOrEmpty(processingError),
    recovery: Array.isArray(processingRecovery) ? processingRecovery : [],
    updatedAt: stringOrEmpty(processingUpdatedAt),
  };
}

export const readState = (folder: string) => readProcessingState(readMeetingMeta(folder));

/** Whether the texts of a meeting still have to be written, now or at another attempt. */
export const lacksTexts = (state: ProcessingState | null) => state !== null && state.status !== STATUS.ready;

function write(folder: string, { status, error, recovery }: Omit<ProcessingState, 'updatedAt'>) {
  // A missing folder was deleted, or is on a drive that isn't connected.
  if (!folder || !existsSync(folder)) return;
  writeMeetingMeta(folder, {
    ...readMeetingMeta(folder),
    processingStatus: status,
    processingError: error,
    processingRecovery: recovery,
    processingUpdatedAt: new Date().toISOString(),
  });
}

export const markProcessing = (folder: string) => write(folder, { status: 'processing', error: '', recovery: [] });
/** Fails if the folder doesn't say "ready" afterwards, because what the user doesn't keep is deleted next. */
export function markReady(folder: string) {
  write(folder, { status: 'ready', error: '', recovery: [] });
  if (readState(folder)?.status !== STATUS.ready) {
    throw userError('MEETING_NOT_STORED', 'Could not save the meeting. Try again in a moment.');
  }
}
export const markFailed = (
  folder: string,
  { error = '', recovery = [] }: Partial<Pick<ProcessingState, 'error' | 'recovery'>> = {},
) => write(folder, { status: 'failed', error, recovery });

/** Returns the part of the state that windows need. */
export function shownState(
  state: ProcessingState | null,
): Pick<MeetingView, 'processing_status' | 'processing_error' | 'processing_recovery'> {
  if (!state) return {};
  return {
    processing_status: state.status,
    processing_error: state.error,
    processing_recovery: state.recovery,
  };
}
