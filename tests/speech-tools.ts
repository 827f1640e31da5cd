import { copyFileSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { checkoutFolder } from '../core/folders';
import { createModelMemory } from '../speech/model-memory';
import type { DownloadSources } from '../speech/tools/download-sources';
import { createWhisper } from '../speech/tools/whisper';
import { createWhisperRuntime } from '../speech/tools/whisper-runtime';
import { createTranscriber } from '../speech/transcribe';
import { createDiarize } from '../speech/voices/diarize';

/** Returns the real speech tools with the small model for tests. Their files are in a separate folder. */
export function speechToolsIn(userData: string, sources?: DownloadSources) {
  const places = { userData, resourcesPath: userData };
  const vendor = join(checkoutFolder, 'vendor', 'whisper');
  const whisper = createWhisper({ ...places, vendor, useTestModel: true, sources });
  mkdirSync(dirname(whisper.downloadedModelPath()), { recursive: true });
  copyFileSync(join(checkoutFolder, 'tests/models/speech/ggml-test.en.bin'), whisper.downloadedModelPath());
  const runtime = createWhisperRuntime({ whisper });
  const diarizer = createDiarize({ ...places, vendor: join(checkoutFolder, 'tests', 'speaker-tools') });
  const memory = createModelMemory({ speechRuntime: runtime, diarizer });
  return { whisper, runtime, diarizer, memory, transcriber: createTranscriber({ whisper, runtime, diarizer, memory }) };
}
