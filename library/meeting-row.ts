import type { SummaryWriter } from './change-recording';

/** A meeting as the main process uses it: its catalogue row, together with what its folder knows. */
export type MeetingRow = {
  id: string;
  /** As the user or the calendar wrote it, with its punctuation. */
  title: string;
  /** When the meeting was added to the library, in ISO 8601. Lists are sorted by this text. */
  created_at: string;
  started_at: string | null;
  ended_at: string | null;
  duration_ms: number;
  /** `google`, `outlook` or `manual`. */
  calendar_provider: string;
  calendar_event_id: string;
  join_url: string;
  folder_path: string;
  /** `murri/meeting`, or `murri/meeting-notes` for notes without a recording. */
  mime_type: string;
  /** 0 for each part that the user doesn't want to keep. */
  keep_audio: number;
  keep_transcript: number;
  keep_notes: number;
  keep_summary: number;
  /** 1 if the meeting was recorded in private. Null if nobody noted it, as in earlier versions. */
  is_private: number | null;
  transcript: string;
  notes: string;
  summary: string;
  attendees: string[];
  tags: string[];
};

/** A meeting with the texts from its folder, which count more than their copies in the catalogue. */
export type Meeting = MeetingRow & {
  /** Whether the transcript is the one written during the meeting, because there is no final one yet. */
  transcript_draft: boolean;
  /** The transcript written during the meeting, if there is a final one as well. */
  transcript_original: string;
  /** Who has written its summary. */
  summary_by: SummaryWriter;
};

/** Values that are stored only in the `meeting.json` of the folder. Missing fields keep their stored value. */
export type MeetingExtras = {
  /** The title that was generated last. */
  autoTitle?: string;
  /** The user has typed the title. Once true, it stays true. */
  titleEdited?: true;
  suggestedTags?: string[];
  /** The parts to keep were chosen by the user, not by default, and the others still have to be removed. */
  keepChosen?: boolean;
  /** Parts that the user doesn't want to keep are still there, because AI needs them to write the summary. */
  awaitsSummary?: boolean;
  /** The AI that has tried to write a better summary and given up. */
  summaryTriedBy?: string;
  /** The workspace that the meeting belongs to. Only the first value is stored. */
  org_id?: string;
};
