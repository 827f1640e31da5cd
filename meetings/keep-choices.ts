import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { applyKeepFlags, type GivenFlags, type KeepFlags } from '../ai/keep-flags';
import type { MeetingRow } from '../library/meeting-row';
import { DRAFT } from './meeting-folder';
import type { MeetingChange } from './meeting-records';

/** Other forms of the recording, which a conversion or an import has left. */
const SOUND = ['video.mp4', 'video.packed.mp4', 'audio.mp4', 'audio.wav'];

/** Deletes from a finished meeting what the user does not keep, in every form of it. */
export function keepOnly(folder: string, flags: GivenFlags): KeepFlags {
  const kept = applyKeepFlags(folder, flags);
  const gone = [...(kept.keep_audio ? [] : SOUND), ...(kept.keep_transcript ? [] : [DRAFT])];
  for (const name of gone) rmSync(join(folder, name), { force: true });
  return kept;
}

/** The same in the meeting's record. */
export function keptTexts({ keep_transcript, keep_notes, keep_summary }: KeepFlags): MeetingChange {
  return {
    ...(!keep_transcript && { transcript: '' }),
    ...(!keep_notes && { notes: '' }),
    ...(!keep_summary && { summary: { text: '', by: 'user' } }),
  };
}

export const asBits = (flags: KeepFlags): Pick<MeetingRow, keyof KeepFlags> => ({
  keep_audio: Number(flags.keep_audio),
  keep_transcript: Number(flags.keep_transcript),
  keep_notes: Number(flags.keep_notes),
  keep_summary: Number(flags.keep_summary),
});
