import type { SummaryMeta } from '../summarise/summary-meta';
import type { UsageTask } from './local-ai-usage';

/** What the AI that writes notes is told about a recording or meeting, in addition to its transcript. */
export type NotesMeta = SummaryMeta &
  Readonly<{
    /** What the user wrote down while it was recorded. */
    userNotes?: string;
    durationMs?: number;
    /** What kind of work to count if it is done on this computer. */
    localUsageTask?: UsageTask;
  }>;
