import type { Push, RequestHandlers } from '../core/operation';
import type { PlatformWindow } from '../platform';
import type { speechOperations } from './operations';
import type { SpeechPriority } from './speech-priority';
import type { Whisper } from './tools/whisper';
import type { Diarize } from './voices/diarize';

type Parts = {
  whisper: Whisper;
  diarize: Diarize;
  priority: Pick<SpeechPriority, 'transcriptsWait'>;
  push: Push<typeof speechOperations, PlatformWindow>;
};

export function speechRequests({ whisper, diarize, priority, push }: Parts) {
  return {
    transcriptsWait: priority.transcriptsWait,
    diarizeStatus: diarize.status,
    diarizeInstall: {
      fromWindow: (window) => diarize.install((progress) => push(window, 'onDiarizeProgress', progress)),
    },
    whisperStatus: whisper.liveCaptureStatus,
    whisperInstall: {
      fromWindow: (window) => whisper.install((progress) => push(window, 'onWhisperProgress', progress)),
    },
  } satisfies RequestHandlers<typeof speechOperations, PlatformWindow>;
}
