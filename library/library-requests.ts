import type { RequestHandlers } from '../core/operation';
import type { PlatformWindow } from '../platform';
import type { libraryOperations } from './operations';
import type { RecordingEdits } from './recording-edits';
import type { Recordings } from './recordings';
import { type StorageSettings, testOnline } from './storage';

type Parts = { recordings: Recordings; edits: RecordingEdits; settings: () => StorageSettings };

/** What windows ask of the library: its recordings, their edits, and whether the user's own bucket works. */
export function libraryRequests({ recordings, edits, settings }: Parts) {
  return {
    listRecordings: () => recordings.listRecordings(),
    getRecording: (_window, id) => recordings.getRecording(id),
    updateRecording: (_window, id, patch) => recordings.updateRecording(id, patch ?? {}),
    deleteRecording: (_window, id) => recordings.deleteRecording(id),
    playbackUrl: (_window, id, part) => recordings.playbackUrl(id, part),
    recordingShots: (_window, id) => recordings.recordingShots(id),
    loadTranscript: (_window, id) => recordings.loadTranscript(id),
    saveTranscript: (_window, id, transcript) => recordings.saveTranscript(id, transcript),
    loadAiNotes: (_window, id) => recordings.loadAiNotes(id),
    saveAiNotes: (_window, id, notes) => recordings.saveAiNotes(id, notes),
    listTags: () => recordings.tags.knownTagNames(),
    suggestRecordingTags: (_window, id) => recordings.suggestRecordingTags(id),

    saveAnnotations: (_window, id, annotations) => edits.saveAnnotations(id, annotations),
    listNarration: (_window, id) => edits.listNarration(id),
    saveNarrationSection: (_window, id, section, clip) => edits.saveNarrationSection(id, section, clip),
    deleteNarrationSection: (_window, id, sectionId) => edits.deleteNarrationSection(id, sectionId),
    saveVoiceover: (_window, id, sound, mixOriginal) => edits.saveVoiceover(id, sound, mixOriginal),
    saveExport: (_window, id, video, type) => edits.saveExport(id, video, type),

    testBucket: () => testOnline(settings()),
  } satisfies RequestHandlers<typeof libraryOperations, PlatformWindow>;
}
