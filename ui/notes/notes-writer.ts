import { createNotesTurns } from '../../ai/notes-turns';
import type { MeetingView } from '../../library/meeting-view';
import type { RecordingView } from '../../library/recording-view';
import { bridge } from '../bridge';

/** Where a notes document or a summary is stored. */
export type StoredNotes<View> = {
  /** All edits of one recording or meeting wait for each other under this name. */
  owner: string;
  read: () => Promise<string>;
  save: (text: string) => Promise<View | null>;
};

export type SavedNotes<View> = { text: string /** Null when there was nothing to save. */; view: View | null };

const inNotesTurn = createNotesTurns();

/**
 * The one way to change notes, pins and summaries. It applies the change to what is stored now, as a summary or another
 * note may have arrived since the screen read the text.
 */
export function editNotes<View>(
  { owner, read, save }: StoredNotes<View>,
  change: (stored: string) => string,
): Promise<SavedNotes<View>> {
  return inNotesTurn(owner, async () => {
    const stored = await read();
    const text = change(stored);
    if (text.trim() === stored.trim()) return { text: stored, view: null };
    const view = await save(text);
    // Without a sentence of its own, so that the screen tells in its words what could not be saved.
    if (!view) throw new Error();
    return { text, view };
  });
}

export const captureNotes = (id: string): StoredNotes<RecordingView> => ({
  owner: `recording ${id}`,
  read: () => bridge().loadAiNotes(id),
  save: (text) => bridge().saveAiNotes(id, text),
});

/** The notes or the summary of a meeting, which are fields of one record. */
export const meetingNotes = (
  { id, folder_path }: Pick<MeetingView, 'id' | 'folder_path'>,
  field: 'notes' | 'summary',
): StoredNotes<MeetingView> => ({
  owner: `meeting ${id}`,
  read: async () => ((await bridge().getMeeting(id)) as MeetingView)[field] ?? '',
  save: async (text) => (await bridge().updateMeeting(id, { [field]: text, folder_path })) as MeetingView,
});
