import type { Whisper } from '../speech/tools/whisper';
import type { WhisperRuntime } from '../speech/tools/whisper-runtime';
import type { CaptionEngine, CreateCaptionEngine } from './caption-engine';
import { createNativeStream } from './native-stream';
import { type StreamTranscriberOptions, startStreamTranscriber } from './stream-transcriber';
import { createWindowStream } from './window-stream';

type SpeechTools = {
  whisper: Pick<Whisper, 'streamPath' | 'modelPath' | 'agentFor'>;
  runtime: Pick<WhisperRuntime, 'inferPcm' | 'running'>;
};

/**
 * Returns a factory for caption engines. They use a transcriber process if it is preferred and starts, otherwise the
 * resident speech server.
 */
export function pickEngine({ whisper, runtime }: SpeechTools): CreateCaptionEngine {
  const startTranscriber = (options: StreamTranscriberOptions) => startStreamTranscriber(options, whisper);
  async function hear(audio: Uint8Array, signal: AbortSignal) {
    const segments = await runtime.inferPcm(audio, { live: 'draft', signal });
    // `inferPcm` also returns no segments if the server doesn't run. That must not pass for silence.
    if (!runtime.running()) throw new Error('Tavlo-Transcribe does not run');
    return segments;
  }
  return ({ preferNative, ...wanted }) => {
    const listenByWindows = () => createWindowStream({ ...wanted, hear });
    const transcriber = preferNative
      ? createNativeStream({
          ...wanted,
          startTranscriber,
          onFailedStart(waiting) {
            engine.close();
            engine = listenByWindows();
            for (const { audio, offsetMs } of waiting) engine.push(audio, offsetMs);
          },
        })
      : null;
    let engine: CaptionEngine = transcriber ?? listenByWindows();
    return {
      get native() {
        return engine.native;
      },
      push: (audio, offsetMs) => engine.push(audio, offsetMs),
      finalize: (options) => engine.finalize(options),
      close: () => engine.close(),
      getState: () => engine.getState(),
    };
  };
}
