import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { applyKeepFlags, type KeepFlags, keepFlagsOf } from '../ai/keep-flags';
import { isStopgap } from '../ai/replace-summary';
import type { Meeting, MeetingRow } from '../library/meeting-row';
import { readMeetingMeta } from '../library/sidecar';
import { DRAFT } from './meeting-folder';
import type { MeetingChange } from './meeting-records';

/** What goes besides the files of each part. */
const MORE = {
  /** Other forms of the recording, which a conversion or an import has left. */
  keep_audio: ['video.mp4', 'video.packed.mp4', 'audio.mp4', 'audio.wav'],
  keep_transcript: [DRAFT],
  /** What the notes show and link to. */
  keep_notes: ['note-shots', 'attachments'],
  keep_summary: [],
};

/**
 * Lets go of what the user does not keep of a finished meeting: deletes it from its folder, and answers what changes in
 * its record. What AI writes a summary from waits until it has written one, unless the user has AI off.
 */
export function letGo(meeting: Meeting, hasAi: boolean): MeetingChange {
  const chosen = keepFlagsOf(meeting);
  const lacksSummary = hasAi && chosen.keep_summary && isStopgap(meeting.summary_by);
  const flags = lacksSummary ? { ...chosen, keep_transcript: true, keep_notes: true } : chosen;
  if (meeting.folder_path) deleteUnkept(meeting.folder_path, flags);
  return {
    ...asBits(chosen),
    ...(!flags.keep_transcript && { transcript: '' }),
    ...(!flags.keep_notes && { notes: '' }),
    ...(!flags.keep_summary && { summary: { text: '', by: 'user' } }),
    awaitsSummary: lacksSummary,
    keepChosen: false,
  };
}

function deleteUnkept(folder: string, flags: KeepFlags) {
  applyKeepFlags(folder, flags);
  const gone = Object.entries(MORE).flatMap(([flag, names]) => (flags[flag as keyof KeepFlags] ? [] : names));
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
