/** A meeting as windows see it. Both windows and the main process use this file, so it runs without Node. */

export type MeetingRecovery = 'retry' | 'try-tavlo-ai' | 'settings-models';

export type MeetingScreenshot = {
  file: string;
  elapsedMs: number;
  created_at: string;
  caption?: string;
  url?: string;
};

export type MeetingView = {
  id: string;
  title: string;
  created_at: string;
  started_at: string | null;
  ended_at: string | null;
  duration_ms: number;
  calendar_provider: string;
  calendar_event_id: string;
  join_url: string;
  folder_path: string;
  /** `murri/meeting`, or `murri/meeting-notes` for notes without a recording. */
  mime_type: string;
  keep_audio: boolean;
  keep_transcript: boolean;
  keep_notes: boolean;
  keep_summary: boolean;
  transcript: string;
  /** The transcript written during the meeting, kept beside the final one. */
  transcript_original: string;
  /** So far, there is only the transcript written during the meeting. */
  transcript_draft: boolean;
  /** Nothing of the meeting is sent to the hosted AI automatically. */
  is_private: boolean;
  /** The user doesn't want to keep the transcript, but AI still needs it to write the summary. */
  awaits_summary?: boolean;
  notes: string;
  summary: string;
  /** The summary has words of the user's own. Not set in lists. */
  summary_edited?: boolean;
  has_transcript: boolean;
  has_notes: boolean;
  has_summary: boolean;
  attendees: string[];
  screenshots: MeetingScreenshot[];
  tags: string[];
  suggested_tags: string[];
  /** Missing if the meeting was never processed on this computer. */
  processing_status?: 'processing' | 'failed' | 'ready';
  processing_error?: string;
  processing_recovery?: MeetingRecovery[];
};

/** A meeting in a list, without the fields that can be long. They are loaded when the meeting is opened. */
export type ListedMeeting = Omit<
  MeetingView,
  'transcript' | 'transcript_original' | 'notes' | 'summary' | 'screenshots' | 'is_private'
>;
