/**
 * A recording as the catalogue stores it, and as windows see it. Both windows and the main process use this file, so it
 * runs without Node.
 */

/** One row of the table `recordings`, or the same rebuilt from the library folder. */
export type RecordingRow = {
  id: string;
  title: string | null;
  /** In ISO 8601. Lists are sorted by this text. */
  created_at: string | null;
  /** 0 when unknown. */
  duration_ms: number | null;
  width: number | null;
  height: number | null;
  quality: string | null;
  /** The type of the main media file, or of the latest export. `murri/ai-folder` for a capture for AI. */
  mime_type: string | null;
  storage_mode: string | null;
  video_key: string | null;
  /** For a capture for AI, its folder. */
  video_path: string | null;
  thumb_key: string | null;
  thumb_path: string | null;
  voiceover_key?: string | null;
  voiceover_path?: string | null;
  /** 1 if the recording's own sound can still be heard with the voice-over. */
  mix_original: number | null;
  export_key?: string | null;
  export_path?: string | null;
  /** A fingerprint of what was drawn and spoken when the export began. Exports of earlier versions have none. */
  export_made_of?: string | null;
  transcript?: string | null;
  ai_notes?: string | null;
  /** Who wrote the summary in `ai_notes`, and a fingerprint of its text at that time. */
  summary_by?: string | null;
  /** JSON text of a list of names. */
  tags: string | null;
  /**
   * 1 if the recording was made in private. 0 if it wasn't, or if the user has had it sent since. Null if nobody noted
   * it, as in earlier versions.
   */
  is_private?: number | null;
  velmo_ad_category?: string | null;
  velmo_ad_tags?: string | null;
  velmo_ad_topic_source?: string | null;
  /** Only some callers set the links. */
  share_links?: { expires_at?: string | null; expiresAt?: string | null }[];
};

/** A drawing over the video. Points are fractions of the frame, so that they fit every size. */
export type RecordingAnnotation = {
  id: string;
  tool: string;
  color: string;
  size: number;
  points?: { x: number; y: number }[];
  text?: string;
  startMs?: number;
  durationMs?: number;
};

export type SharedWithEntry = { name: string; email: string; via: string; sharedAt: string; url: string };

/** A recording as windows get it, without its texts, which they load separately. Missing values are empty. */
export type RecordingView = {
  id: string;
  title: string;
  created_at: string;
  duration_ms: number;
  width: number;
  height: number;
  quality: string;
  mime_type: string;
  storage_mode: string;
  video_key: string;
  video_path: string;
  thumb_key: string;
  thumb_path: string;
  voiceover_key: string;
  voiceover_path: string;
  mix_original: boolean;
  export_key: string;
  export_path: string;
  tags: string[];
  has_transcript: boolean;
  has_ai_notes: boolean;
  /** The summary has words of the user's own. Not set in lists. */
  summary_edited?: boolean;
  size_bytes: number;
  /** Null in lists, which show no drawings: there can be very many. */
  annotations:
    | (RecordingAnnotation & { points: { x: number; y: number }[]; startMs: number; durationMs: number })[]
    | null;
  shared_with: SharedWithEntry[];
  /** "On this device", or until when it can be seen online. */
  location_label: string;
  /** Whether one of its share links still works. */
  is_online: boolean;
  /** When the last of these links expires. */
  online_until: string;
  /** Nothing of the recording is sent to the hosted AI automatically. Not set in lists. */
  is_private?: boolean;
  /** Its speech is being transcribed, or is about to be. */
  transcribe_pending?: boolean;
  /** Why the last transcription failed. */
  transcribe_error?: string;
  /** AI is writing its summary, or is about to. */
  summary_pending?: boolean;
};

/** Whether a recording came from Capture for AI: a folder of screenshots, sound and texts in place of one video. */
export function isAiFolderMime(type: string | null | undefined): boolean {
  return type === 'murri/ai-folder' || type === 'brivel/ai-folder';
}
