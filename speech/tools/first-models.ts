import { codeOf } from '../../core/user-error';
import { transcriptionFailureText } from '../transcribe-error';
import type { InstallProgress, OnInstallProgress } from './install-tools';
import type { Whisper } from './whisper';

export type ToolsFailure = { kind: 'transcribe' | 'speaker'; message: string };

/** The events about installs in the background, which all windows receive. */
export type ToolEvent =
  | [name: 'onWhisperProgress' | 'onDiarizeProgress', progress: InstallProgress]
  | [name: 'onTranscribeToolsFailed', failure: ToolsFailure];

/** The tools that separate speakers. */
export type SpeakerTools = { ensureInstalled: (onProgress: OnInstallProgress) => Promise<unknown> };

type Outside = {
  whisper: Pick<Whisper, 'ensureInstalled' | 'noteInstallError'>;
  speakerTools?: SpeakerTools;
  send: (...event: ToolEvent) => void;
};

const FALLBACKS = {
  speaker: 'Could not prepare speaker tools. Transcription can still run.',
  transcribe: 'Could not prepare transcription. Try again when you are back online.',
};

/** Returns a function that installs missing speech tools in the background, one after the other. */
export function createFirstModels({ whisper, speakerTools, send }: Outside) {
  function reportToolsFailure(kind: ToolsFailure['kind'], error: unknown) {
    // The error only says that a download was cut off. The fallback says what it was for.
    const isOffline = codeOf(error) === 'DOWNLOAD_CUT_OFF';
    const message = isOffline ? FALLBACKS[kind] : transcriptionFailureText(error, FALLBACKS[kind]);
    if (kind === 'transcribe') whisper.noteInstallError(message);
    console.warn(`tavlo: could not prepare ${kind === 'speaker' ? 'speaker' : 'transcription'} tools:`, error);
    send('onTranscribeToolsFailed', { kind, message });
  }

  return async function ensureFirstModels(): Promise<void> {
    await whisper
      .ensureInstalled((progress) => send('onWhisperProgress', progress))
      .catch((error) => reportToolsFailure('transcribe', error));
    await speakerTools
      ?.ensureInstalled((progress) => send('onDiarizeProgress', progress))
      .catch((error) => reportToolsFailure('speaker', error));
  };
}
