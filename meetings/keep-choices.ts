import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { isPlaceholderSummary } from '../ai/replace-summary';
import { DRAFT, HALF_MADE_MEDIA, MEETING_MEDIA, NOTES, SUMMARY, TRANSCRIPT } from '../library/meeting-files';
import type { Meeting, MeetingRow } from '../library/meeting-row';
import { readMeetingMeta } from '../library/sidecar';
import type { MeetingChange } from './meeting-records';

/** The parts of a meeting that the user may not want to keep, with the files that are then deleted. */
const FILES = {
  /** The recording, including files that a conversion or an import has left. */
  keep_audio: [...MEETING_MEDIA, ...HALF_MADE_MEDIA],
  keep_transcript: [TRANSCRIPT, DRAFT],
  /** Includes everything that the notes show and link to. */
  keep_notes: [NOTES, 'shots.json', 'shots', 'note-shots', 'attachments'],
  keep_summary: [SUMMARY],
};
const SETTINGS = {
  keep_audio: 'keepAudio',
  keep_transcript: 'keepTranscript',
  keep_notes: 'keepNotes',
  keep_summary: 'keepSummary',
} as const;

type Flag = keyof typeof FILES;
type KeepFlags = Record<Flag, boolean>;
/** The user's choices, with the names of a meeting's record or of the settings. */
export type GivenFlags = Partial<Record<Flag | (typeof SETTINGS)[Flag], unknown>>;

const FLAGS = Object.keys(FILES) as Flag[];

/** Returns which parts to keep. Parts for which there is no choice are kept. */
export const keepFlagsOf = (given: GivenFlags = {}): KeepFlags =>
  Object.fromEntries(FLAGS.map((flag) => [flag, Boolean(given[flag] ?? given[SETTINGS[flag]] ?? true)])) as KeepFlags;

/**
 * Deletes the parts of a finished meeting that the user doesn't keep, and returns the change for its record. AI writes
 * the summary from the transcript and the notes, so these stay until it has, unless the user has AI off.
 */
export function discardUnkeptParts(meeting: Meeting, hasAi: boolean): MeetingChange {
  const chosen = keepFlagsOf(meeting);
  const lacksSummary = hasAi && chosen.keep_summary && isPlaceholderSummary(meeting.summary_by);
  const flags = lacksSummary ? { ...chosen, keep_transcript: true, keep_notes: true } : chosen;
  if (meeting.folder_path) deleteUnkept(meeting.folder_path, flags);
  const change: MeetingChange = { ...toKeepColumns(chosen), awaitsSummary: lacksSummary, keepChosen: false };
  if (!flags.keep_transcript) change.transcript = '';
  if (!flags.keep_notes) change.notes = '';
  if (!flags.keep_summary) change.summary = { text: '', by: 'user' };
  return change;
}

function deleteUnkept(folder: string, flags: KeepFlags) {
  const gone = FLAGS.flatMap((flag) => (flags[flag] ? [] : FILES[flag]));
  for (const name of gone) rmSync(join(folder, name), { recursive: true, force: true });
}

/**
 * Applies what the user has chosen while the meeting was being processed. If the program was killed during this,
 * calling it again deletes the rest.
 */
export const discardChosenParts = (meeting: Meeting, hasAi: boolean): MeetingChange | null =>
  readMeetingMeta(meeting.folder_path)?.keepChosen === true ? discardUnkeptParts(meeting, hasAi) : null;

/** Once there is a summary, deletes the parts that were only kept for it. */
export const discardRemainingParts = (meeting: Meeting): MeetingChange | null =>
  meeting.summary_by === 'ai' && readMeetingMeta(meeting.folder_path)?.awaitsSummary === true
    ? discardUnkeptParts(meeting, true)
    : null;

export const toKeepColumns = (flags: KeepFlags): Pick<MeetingRow, keyof KeepFlags> => ({
  keep_audio: Number(flags.keep_audio),
  keep_transcript: Number(flags.keep_transcript),
  keep_notes: Number(flags.keep_notes),
  keep_summary: Number(flags.keep_summary),
});
