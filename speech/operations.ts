import { request, subscription } from '../core/operation';

export const speechOperations = {
  diarizeInstall: request<unknown[], unknown>('diarize-install'),
  diarizeStatus: request<unknown[], unknown>('diarize-status'),
  whisperInstall: request<unknown[], unknown>('whisper-install'),
  whisperStatus: request<unknown[], unknown>('whisper-status'),
  onDiarizeProgress: subscription<unknown[]>('diarize-progress'),
  onTranscribeToolsFailed: subscription<unknown[]>('transcribe-tools-failed'),
  onWhisperProgress: subscription<unknown[]>('whisper-progress'),
};
