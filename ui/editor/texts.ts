import { useEffect, useRef, useState } from 'react';
import {
  appendCaptureNote,
  captureSummaryText,
  captureUserNotes,
  mediaUrlForFolder,
  replaceCaptureSummary,
  rewriteNoteImageLinks,
  setNotePinned,
  splitCaptureNotes,
  type UserNote,
} from '../../ai/notes-document';
import type { RecordingView } from '../../library/recording-view';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';
import { isAiFolder } from '../library/recording-texts';
import { captureNotes, editNotes } from '../notes/notes-writer';

/** What relative links in a recording's notes start from. */
export function recordingFolder(recording: Pick<RecordingView, 'mime_type' | 'video_path'>) {
  const path = recording.video_path.replace(/[\\/]+$/, '');
  if (isAiFolder(recording)) return path;
  const end = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'));
  return end > 0 ? path.slice(0, end) : path;
}

const STAMP = /\[\d+:\d\d\]/;

/**
 * The texts of a capture as its page shows them. Older takes carry their transcript where others have the summary: it
 * shows as the transcript then, and there is no summary to edit.
 */
export function shownTexts(recording: RecordingView, transcript: string, notes: string) {
  const folder = recordingFolder(recording);
  const linked = (text: string) =>
    folder ? rewriteNoteImageLinks(text, (path) => mediaUrlForFolder(folder, path)) : text;
  const userNotes = captureUserNotes(notes).map((note) => ({ ...note, text: linked(note.text) }));
  const { summary } = splitCaptureNotes(notes);
  const isTranscript =
    STAMP.test(summary) && !STAMP.test(transcript) && (isAiFolder(recording) || transcript.trim() === '');
  return isTranscript
    ? { transcript: summary, summary: null, notes: userNotes }
    : { transcript, summary: captureSummaryText(notes), notes: userNotes };
}

type Edit = (notes: string) => string;
type Texts = { transcript: string | null; notes: string | null };

type Outside = {
  recording: RecordingView;
  /** The view came from outside the page, perhaps with a new transcript or summary. */
  isNews: boolean;
  publish: (view: RecordingView) => void;
};

/**
 * Transcript and notes of a recording, none until they have been read. Edits show at once, on top of what is stored,
 * and each is gone again when it could not be saved.
 */
export function useCaptureTexts({ recording, isNews, publish }: Outside) {
  const { id, has_transcript, has_ai_notes } = recording;
  const [texts, setTexts] = useState<Texts>({
    transcript: has_transcript ? null : '',
    notes: has_ai_notes ? null : '',
  });
  const [edits, setEdits] = useState<Edit[]>([]);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const newest = useRef(recording);
  newest.current = recording;
  const now = useRef({ edits: 0, reads: 0, hasNotes: false, isOutdated: false }).current;

  /** What could not be read stays as it was known. What was read before an edit doesn't count and is read again. */
  async function read() {
    now.isOutdated = true;
    if (now.edits) return;
    now.reads += 1;
    const own = now.reads;
    const { has_transcript, has_ai_notes } = newest.current;
    const textOr = (has: boolean, load: (id: string) => Promise<string>) => (has ? load(id).catch(() => null) : '');
    const [transcript, notes] = await Promise.all([
      textOr(has_transcript, bridge().loadTranscript),
      textOr(has_ai_notes || now.hasNotes, bridge().loadAiNotes),
    ]);
    if (own !== now.reads) return;
    now.isOutdated = false;
    setTexts((known) => ({ transcript: transcript ?? known.transcript, notes: notes ?? known.notes }));
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the view itself is the news
  useEffect(() => {
    if (isNews && (has_transcript || has_ai_notes)) void read();
  }, [recording]);

  async function edit(change: Edit, failure: string) {
    now.edits += 1;
    now.reads += 1;
    setError('');
    setEdits((list) => [...list, change]);
    let saved = true;
    try {
      const { text, view } = await editNotes(captureNotes(id), change);
      now.hasNotes = true;
      setTexts((known) => ({ ...known, notes: text }));
      if (view) publish(view);
    } catch (reason) {
      saved = false;
      setError(errorMessageOr(reason, failure));
    }
    setEdits((list) => list.filter((other) => other !== change));
    now.edits -= 1;
    if (now.isOutdated) void read();
    return saved;
  }
  async function editAlone(change: Edit, failure: string) {
    setBusy(true);
    const saved = await edit(change, failure);
    setBusy(false);
    return saved;
  }

  return {
    isLoaded: { transcript: texts.transcript !== null, notes: texts.notes !== null },
    ...shownTexts(
      recording,
      texts.transcript ?? '',
      edits.reduce((notes, change) => change(notes), texts.notes ?? ''),
    ),
    busy,
    error,
    addNote(note: string) {
      const addedAt = new Date();
      return editAlone((notes) => appendCaptureNote(notes, note, addedAt), 'Could not add that note.');
    },
    commitSummary: (summary: string) =>
      editAlone((notes) => replaceCaptureSummary(notes, summary), 'Could not save the summary.'),
    togglePin: (note: UserNote) =>
      edit((notes) => setNotePinned(notes, note, !note.pinned), 'Could not pin that note.'),
  };
}
