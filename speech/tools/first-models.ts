import { codeOf } from '../../core/user-error';
import { transcriptionFailureText } from '../transcribe-error';
import type { InstallProgress, OnInstallProgress } from './install-tools';
import type { Whisper } from './whisper';

export type ToolsFailure = { kind: 'transcribe' | 'speaker'; message: string };

/** What every window hears of the installs that run in the background. */
export type ToolEvent =
  | [name: 'onWhisperProgress' | 'onDiarizeProgress', progress: InstallProgress]
  | [name: 'onTranscribeToolsFailed', failure: ToolsFailure];

/** The tools that tell speakers apart. */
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

/** Brings the speech tools onto a new machine, one after the other; nobody waits for them. */
export function createFirstModels({ whisper, speakerTools, send }: Outside) {
  function reportToolsFailure(kind: ToolsFailure['kind'], error: unknown) {
    // Which download, the user could only guess.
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
