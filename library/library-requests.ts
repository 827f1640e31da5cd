import type { RequestHandlers } from '../core/operation';
import type { Exports } from './exports';
import type { libraryOperations } from './operations';
import type { RecordingEdits } from './recording-edits';
import type { Recordings } from './recordings';
import { type StorageSettings, testOnline } from './storage';

type Parts = { recordings: Recordings; edits: RecordingEdits; exports: Exports; settings: () => StorageSettings };

/** What windows ask of the library: its recordings, their edits, and whether the user's own bucket works. */
export function libraryRequests({ recordings, edits, exports, settings }: Parts) {
  return {
    listRecordings: recordings.listRecordings,
    getRecording: recordings.getRecording,
    updateRecording: (id, patch) => recordings.updateRecording(id, patch ?? {}),
    deleteRecording: recordings.deleteRecording,
    playbackUrl: recordings.playbackUrl,
    recordingShots: recordings.recordingShots,
    loadTranscript: recordings.loadTranscript,
    saveTranscript: recordings.saveTranscript,
    loadAiNotes: recordings.loadAiNotes,
    saveAiNotes: recordings.saveAiNotes,
    listTags: recordings.tags.knownTagNames,
    suggestRecordingTags: recordings.suggestRecordingTags,

    saveAnnotations: edits.saveAnnotations,
    listNarration: edits.listNarration,
    saveNarrationSection: edits.saveNarrationSection,
    deleteNarrationSection: edits.deleteNarrationSection,
    saveVoiceover: edits.saveVoiceover,
    ...exports,

    testBucket: () => testOnline(settings()),
  } satisfies RequestHandlers<typeof libraryOperations>;
}
