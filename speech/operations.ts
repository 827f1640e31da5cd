import { request, subscription } from '../core/operation';
import type { ToolsFailure } from './tools/first-models';
import type { InstallProgress } from './tools/install-tools';
import type { LiveCaptureStatus, SpeechToolStatus } from './tools/toolchain';
import type { DiarizeStatus } from './voices/diarize';

export const speechOperations = {
  /** Whether transcripts have to wait until the current recording ends. */
  transcriptsWait: request<[], boolean>('transcripts-wait'),
  whisperStatus: request<[], LiveCaptureStatus>('whisper-status'),
  onTranscribeToolsFailed: subscription<[failure: ToolsFailure]>('transcribe-tools-failed'),
  onWhisperProgress: subscription<[progress: InstallProgress]>('whisper-progress'),

  // From outside: for tests and other programs that control a window.
  diarizeInstall: request<[], DiarizeStatus>('diarize-install'),
  diarizeStatus: request<[], DiarizeStatus>('diarize-status'),
  whisperInstall: request<[], SpeechToolStatus>('whisper-install'),
  onDiarizeProgress: subscription<[progress: InstallProgress]>('diarize-progress'),
};
