import { request, subscription } from '../core/operation';
import type { PostedFile } from '../core/posted-file';
import type { CatalogueStatus } from './catalogue/catalogue';
import type { PushResult } from './catalogue/catalogue-push';
import type { InitiatedRecovery } from './encryption/encrypted-recovery';
import type { EncryptionStatus, MigrationStart } from './encryption/encrypted-storage';
import type { CompletedRecovery, RecoveryState } from './encryption/key-recovery';
import type { MigrationProgress } from './encryption/storage-migration';
import type { ExportDrawing, ExportNews } from './exports';
import type { NarrationSection, NarrationTimes } from './narration';
import type { RecordingPart } from './recording-file';
import type { RecordingAnnotation, RecordingView } from './recording-view';
import type { DeletedRecording, RecordingPatch, RecordingShot } from './recordings';

export const libraryOperations = {
  encryptedStorageCheckRecovery: request<[], RecoveryState>('encrypted-storage-check-recovery'),
  encryptedStorageCompleteRecovery: request<[verificationId: string, code: string], CompletedRecovery>(
    'encrypted-storage-complete-recovery',
  ),
  encryptedStorageInitiateRecovery: request<[], InitiatedRecovery>('encrypted-storage-initiate-recovery'),
  encryptedStorageSetupRecovery: request<[], { ok: true }>('encrypted-storage-setup-recovery'),
  encryptedStorageStartMigration: request<[], MigrationStart>('encrypted-storage-start-migration'),
  encryptedStorageStatus: request<[], EncryptionStatus>('encrypted-storage-status'),
  onEncryptionMigrationProgress: subscription<[MigrationProgress]>('encryption-migration-progress'),
  pushCatalogue: request<[], PushResult>('push-catalogue'),
  /** Also returns the address of the database that now runs on this computer. */
  startDatabase: request<[], CatalogueStatus & { localUrl: string }>('start-database'),
  testDatabase: request<[patch?: { kind?: string; postgresUrl?: string }], CatalogueStatus>('test-database'),
  deleteRecording: request<[id: string], DeletedRecording>('delete-recording'),
  getRecording: request<[id: string], RecordingView>('get-recording'),
  listRecordings: request<[], RecordingView[]>('list-recordings'),
  listTags: request<[], string[]>('list-tags'),
  loadAiNotes: request<[id: string], string>('load-ai-notes'),
  loadTranscript: request<[id: string], string>('load-transcript'),
  playbackUrl: request<[id: string, part?: RecordingPart], string>('playback-url'),
  recordingShots: request<[id: string], RecordingShot[]>('recording-shots'),
  saveAiNotes: request<[id: string, notes: string], RecordingView | null>('save-ai-notes'),
  saveTranscript: request<[id: string, transcript: string], RecordingView | null>('save-transcript'),
  suggestRecordingTags: request<[id: string], string[]>('suggest-recording-tags'),
  updateRecording: request<[id: string, patch: RecordingPatch], RecordingView | null>('update-recording'),
  onRecordingUpdated: subscription<[recording: RecordingView]>('recording-updated'),
  deleteNarrationSection: request<[recordingId: string, sectionId: string], boolean>('delete-narration-section'),
  listNarration: request<[recordingId: string], NarrationSection[]>('list-narration'),
  saveAnnotations: request<[recordingId: string, annotations: RecordingAnnotation[]], true>('save-annotations'),
  saveExport: request<
    [recordingId: string, pictures: Blob[], drawing: ExportDrawing, exportId: string],
    void,
    [recordingId: string, pictures: PostedFile[], drawing: ExportDrawing, exportId: string]
  >('save-export'),
  cancelExport: request<[recordingId: string, exportId?: string], void>('cancel-export'),
  onExport: subscription<[recordingId: string, news: ExportNews]>('export-news'),
  saveNarrationSection: request<
    [recordingId: string, section: NarrationTimes, clip: Blob],
    NarrationSection,
    [recordingId: string, section: NarrationTimes, clip: PostedFile]
  >('save-narration-section'),

  // From outside, as `app/operations.ts` explains. Only `dbStatus` is also used by a page.
  dbStatus: request<[], CatalogueStatus>('db-status'),
  testBucket: request<[], true>('test-bucket'),
  saveVoiceover: request<
    [recordingId: string, sound: Blob, mixOriginal: boolean],
    RecordingView | null,
    [recordingId: string, sound: PostedFile, mixOriginal: boolean]
  >('save-voiceover'),
};
