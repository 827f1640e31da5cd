-- The catalogue's base tables, for both SQLite and PostgreSQL. This runs whenever the catalogue is opened, but never
-- changes a table that already exists. So add new columns in library/catalogue/catalogue-migrations.ts, or only new
-- catalogues will have them. The text is split at each semicolon, so neither a statement nor a comment may contain one.

CREATE TABLE IF NOT EXISTS recordings (
  id TEXT NOT NULL PRIMARY KEY,
  title TEXT,
  created_at TEXT,
  duration_ms INTEGER DEFAULT 0,
  width INTEGER DEFAULT 0,
  height INTEGER DEFAULT 0,
  quality TEXT DEFAULT 'balanced',
  mime_type TEXT,
  storage_mode TEXT DEFAULT 'local',
  video_key TEXT,
  video_path TEXT,
  thumb_key TEXT,
  thumb_path TEXT,
  voiceover_key TEXT,
  voiceover_path TEXT,
  mix_original INTEGER DEFAULT 1,
  export_key TEXT,
  export_path TEXT
);

CREATE TABLE IF NOT EXISTS meetings (
  id TEXT NOT NULL PRIMARY KEY,
  title TEXT,
  created_at TEXT,
  started_at TEXT,
  ended_at TEXT,
  duration_ms INTEGER DEFAULT 0,
  calendar_provider TEXT DEFAULT 'manual',
  calendar_event_id TEXT,
  join_url TEXT,
  folder_path TEXT,
  mime_type TEXT DEFAULT 'murri/meeting',
  keep_audio INTEGER DEFAULT 1,
  keep_transcript INTEGER DEFAULT 1,
  keep_notes INTEGER DEFAULT 1,
  keep_summary INTEGER DEFAULT 1,
  transcript TEXT,
  notes TEXT,
  summary TEXT
);

CREATE TABLE IF NOT EXISTS tags (
  name TEXT NOT NULL PRIMARY KEY
);

CREATE TABLE IF NOT EXISTS annotations (
  id TEXT NOT NULL PRIMARY KEY,
  recording_id TEXT NOT NULL,
  tool TEXT,
  color TEXT,
  size DOUBLE PRECISION,
  points TEXT,
  text TEXT,
  start_ms INTEGER DEFAULT 0
);

CREATE INDEX IF NOT EXISTS annotations_recording_idx ON annotations (recording_id, start_ms);

CREATE TABLE IF NOT EXISTS slack_shares (
  id TEXT NOT NULL PRIMARY KEY,
  recording_id TEXT NOT NULL,
  slack_user_id TEXT,
  channel_id TEXT,
  file_id TEXT,
  shared_at TEXT,
  note TEXT
);

CREATE TABLE IF NOT EXISTS teams_shares (
  id TEXT NOT NULL PRIMARY KEY,
  recording_id TEXT NOT NULL,
  aad_user_id TEXT,
  recipient_name TEXT,
  recipient_email TEXT,
  chat_id TEXT,
  file_id TEXT,
  shared_at TEXT,
  note TEXT
);

CREATE TABLE IF NOT EXISTS recording_shares (
  id TEXT PRIMARY KEY,
  recording_id TEXT NOT NULL,
  channel TEXT NOT NULL,
  recipient_name TEXT,
  recipient_id TEXT,
  recipient_email TEXT,
  share_url TEXT,
  shared_at TEXT NOT NULL,
  shared_by TEXT
);

CREATE INDEX IF NOT EXISTS recording_shares_recording_idx ON recording_shares (recording_id, shared_at);

CREATE TABLE IF NOT EXISTS share_links (
  id TEXT NOT NULL PRIMARY KEY,
  recording_id TEXT NOT NULL,
  created_at TEXT,
  expires_at TEXT,
  video_key TEXT,
  transcript_key TEXT
);

CREATE INDEX IF NOT EXISTS share_links_recording_idx ON share_links (recording_id);

CREATE TABLE IF NOT EXISTS schema_migrations (
  id TEXT NOT NULL PRIMARY KEY,
  applied_at TEXT NOT NULL
);
