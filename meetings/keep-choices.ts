import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { isQuickOrLess } from '../ai/replace-summary';
import { DRAFT, HALF_MADE_MEDIA, MEETING_MEDIA, NOTES, SUMMARY, TRANSCRIPT } from '../library/meeting-files';
import type { Meeting, MeetingRow } from '../library/meeting-row';
import { readMeetingMeta } from '../library/sidecar';
import type { MeetingChange } from './meeting-records';

/** Each part of a meeting that the user may not want to keep, with all that goes then from its folder. */
const FILES = {
  /** The recording, also in the forms that a conversion or an import has left. */
  keep_audio: [...MEETING_MEDIA, ...HALF_MADE_MEDIA],
  keep_transcript: [TRANSCRIPT, DRAFT],
  /** With what the notes show and link to. */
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
/** As a meeting's record has them, or as the settings do. */
export type GivenFlags = Partial<Record<Flag | (typeof SETTINGS)[Flag], unknown>>;

const FLAGS = Object.keys(FILES) as Flag[];

/** What nobody has decided about is kept. */
export const keepFlagsOf = (given: GivenFlags = {}): KeepFlags =>
  Object.fromEntries(FLAGS.map((flag) => [flag, Boolean(given[flag] ?? given[SETTINGS[flag]] ?? true)])) as KeepFlags;

/**
 * Lets go of what the user does not keep of a finished meeting: deletes it from its folder, and answers what changes in
 * its record. What AI writes a summary from waits until it has written one, unless the user has AI off.
 */
export function letGo(meeting: Meeting, hasAi: boolean): MeetingChange {
  const chosen = keepFlagsOf(meeting);
  const lacksSummary = hasAi && chosen.keep_summary && isQuickOrLess(meeting.summary_by);
  const flags = lacksSummary ? { ...chosen, keep_transcript: true, keep_notes: true } : chosen;
  if (meeting.folder_path) deleteUnkept(meeting.folder_path, flags);
  const change: MeetingChange = { ...asBits(chosen), awaitsSummary: lacksSummary, keepChosen: false };
  if (!flags.keep_transcript) change.transcript = '';
  if (!flags.keep_notes) change.notes = '';
  if (!flags.keep_summary) change.summary = { text: '', by: 'user' };
  return change;
}

function deleteUnkept(folder: string, flags: KeepFlags) {
  const gone = FLAGS.flatMap((flag) => (flags[flag] ? [] : FILES[flag]));
  for (const name of gone) rmSync(join(folder, name), { recursive: true, force: true });
}

/** What the user has chosen while the meeting was processed. Asked again after a kill, it goes on with the rest. */
export const letGoChosen = (meeting: Meeting, hasAi: boolean): MeetingChange | null =>
  readMeetingMeta(meeting.folder_path)?.keepChosen === true ? letGo(meeting, hasAi) : null;

/** Once there is a summary, what has waited for it goes as well. */
export const letGoRest = (meeting: Meeting): MeetingChange | null =>
  meeting.summary_by === 'ai' && readMeetingMeta(meeting.folder_path)?.awaitsSummary === true
    ? letGo(meeting, true)
    : null;

export const asBits = (flags: KeepFlags): Pick<MeetingRow, keyof KeepFlags> => ({
  keep_audio: Number(flags.keep_audio),
  keep_transcript: Number(flags.keep_transcript),
  keep_notes: Number(flags.keep_notes),
  keep_summary: Number(flags.keep_summary),
});
