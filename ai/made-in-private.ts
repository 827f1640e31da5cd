/** Tells from its texts whether something was recorded in private. Earlier versions didn't store this elsewhere. */

import type { SummaryWriter } from '../library/change-recording';
import type { Meeting } from '../library/meeting-row';
import type { RecordingRow } from '../library/recording-view';
import { parseTags } from '../library/tags';
import { BOTH_FAILED_NOTE, LOCAL_FAILED_NOTE, NO_ENGINE_NOTE } from './ai-privacy';
import { withoutLocalTag } from './local-tag';
import { splitCaptureNotes } from './notes-document';
import { captureSummaryWriter, isPlaceholderSummary } from './replace-summary';
import { ON_DEVICE_AI_SUMMARY_FAILED, SUMMARY_PENDING } from './user-facing-error';

/** Whether the remark below a quick summary says that no AI was allowed to write a better one. */
const saysSo = (summary: string) =>
  /^_Work offline is on\b/m.test(summary) ||
  [NO_ENGINE_NOTE, ON_DEVICE_AI_SUMMARY_FAILED].some((remark) => summary.includes(remark));

/**
 * While working offline, a quick summary ended with the reason why on-device AI had failed. Only these remarks were
 * also written when the user was not working in private.
 */
const ALSO_IN_THE_OPEN = [`_${SUMMARY_PENDING}_`, LOCAL_FAILED_NOTE, BOTH_FAILED_NOTE];
const namesFailure = (summary: string) =>
  summary.match(/^_.+_$/gm)?.some((remark) => !ALSO_IN_THE_OPEN.includes(remark)) === true;

function tell(summary: string, tags: readonly string[], by: SummaryWriter): boolean {
  if (saysSo(summary)) return true;
  if (summary && isPlaceholderSummary(by)) return namesFailure(summary);
  // Notes of an on-device model have no such remark, so all of them count as private. Some were only written during a
  // lost connection. That does no harm, because their notes are already written.
  return withoutLocalTag(tags).length < tags.length;
}

export const wasRecordingPrivate = (row: RecordingRow): boolean =>
  tell(splitCaptureNotes(row.ai_notes).summary, parseTags(row.tags), captureSummaryWriter(row));

export const wasMeetingPrivate = ({ summary, tags, summary_by }: Pick<Meeting, 'summary' | 'tags' | 'summary_by'>) =>
  tell(summary, tags, summary_by);
