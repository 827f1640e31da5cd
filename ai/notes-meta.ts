import type { SummaryMeta } from '../summarise/summary-meta';
import type { UsageTask } from './local-ai-usage';

/** What the writers of notes are told about a recording or meeting, beside its transcript. */
export type NotesMeta = SummaryMeta &
  Readonly<{
    /** What the user wrote down while it was recorded. */
    userNotes?: string;
    durationMs?: number;
    /** As what the work counts when it is done on this computer. */
    localUsageTask?: UsageTask;
  }>;
