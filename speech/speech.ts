import { isPackaged, resourcesFolder } from '../core/folders';
import type { Push } from '../core/operation';
import type { Settings } from '../core/settings-values';
import type { PlatformWindow } from '../platform';
import type { LocalRunner } from '../summarise/runner/local-runner';
import { createModelMemory } from './model-memory';
import type { speechOperations } from './operations';
import type { SpeechPriority } from './speech-priority';
import { speechRequests } from './speech-requests';
import { checkoutSpeakerTools, checkoutTools } from './tools/checkout-tools';
import { createFirstModels, type ToolEvent } from './tools/first-models';
import { createWhisper } from './tools/whisper';
import { createWhisperRuntime } from './tools/whisper-runtime';
import { createTranscriber } from './transcribe';
import { createDiarize } from './voices/diarize';
import { createDiarizeThread } from './voices/live-diarize-thread';

export type Speech = ReturnType<typeof createSpeech>;

type SpeechParts = {
  userData: string;
  /** The language model on this computer. It shares the memory with the speech tools. */
  textModel: LocalRunner;
  priority: SpeechPriority;
  /** Whether that model will write the notes about new transcripts. */
  textModelWanted: (settings: Settings) => boolean;
  push: Push<typeof speechOperations, PlatformWindow>;
  /** Sends an event to all of our windows. */
  send: (...event: ToolEvent) => void;
  /** Called when the tools are installed, so that recordings can be transcribed from now on. */
  onInstalled: () => void;
};

/**
 * Creates and connects everything that turns speech into text: the tools, the order in which they use the memory, and
 * the handlers for requests from windows.
 */
export function createSpeech({ userData, textModel, priority, textModelWanted, push, send, onInstalled }: SpeechParts) {
  const places = { userData, resourcesPath: resourcesFolder };
  const whisper = createWhisper({
    ...places,
    onInstalled() {
      // Ends the message about an earlier failure, even if a transcription has started this install.
      send('onWhisperProgress', { percent: 100, label: 'Ready' });
      onInstalled();
    },
    ...(isPackaged ? {} : checkoutTools()),
  });
  const speakerTools = { ...places, ...(isPackaged ? {} : checkoutSpeakerTools()) };
  const diarizer = createDiarize(speakerTools);
  const runtime = createWhisperRuntime({ whisper });
  const memory = createModelMemory<Settings>({
    // A running capture needs the server for its captions.
    speechRuntime: { stop: async () => (priority.isCapturing() ? undefined : runtime.stop()) },
    diarizer,
    summariser: textModel,
    wanted: textModelWanted,
  });
  return {
    whisper,
    runtime,
    diarizer,
    memory,
    /** Creates the thread that separates speakers while they talk. */
    createDiarizeThread: () => createDiarizeThread({ tools: speakerTools }),
    priority,
    transcriber: createTranscriber({ whisper, runtime, diarizer, memory }),
    ensureFirstModels: createFirstModels({ whisper, speakerTools: diarizer, send }),
    requests: speechRequests({ whisper, diarize: diarizer, priority, push }),
  };
}
