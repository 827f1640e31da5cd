import type { Push, RequestHandlers } from '../core/operation';
import type { PlatformWindow } from '../platform';
import type { speechOperations } from './operations';
import type { Whisper } from './tools/whisper';

type Parts = { whisper: Whisper; push: Push<typeof speechOperations, PlatformWindow> };

export function speechRequests({ whisper, push }: Parts) {
  return {
    whisperStatus: () => whisper.liveCaptureStatus(),
    whisperInstall: (window) => whisper.install((progress) => push(window, 'onWhisperProgress', progress)),
  } satisfies RequestHandlers<typeof speechOperations, PlatformWindow>;
}
