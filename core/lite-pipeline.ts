/**
 * The lite tier: the smallest speech model, the light speaker separation, wide steps for live captions and the small
 * text model, taking the machine's memory one after another. It is on unless the environment says otherwise.
 */
type Environment = Record<string, string | undefined>;

export type DiarizeEngine = 'onnx' | 'nemotron3';
export type LiveStreamTiming = { stepMs: number; lengthMs: number; keepMs: number };

const ENGINE_NAMES: Record<string, DiarizeEngine> = {
  nemotron3: 'nemotron3',
  nemotron: 'nemotron3',
  onnx: 'onnx',
  sherpa: 'onnx',
  'sherpa-onnx': 'onnx',
};

export function enabled(environment: Environment = process.env): boolean {
  return !['0', 'false'].includes(environment.TAVLO_LITE_PIPELINE ?? '');
}

export const whisperModelId = () => 'tiny.en' as const;

export function diarizeEngine(environment: Environment = process.env): DiarizeEngine {
  const wanted = (environment.TAVLO_LITE_DIARIZE || environment.DIARIZE_ENGINE || '').trim().toLowerCase();
  return ENGINE_NAMES[wanted] ?? (enabled(environment) ? 'onnx' : 'nemotron3');
}

/** How far apart and how long the stretches are that live captions listen to; null when the tier leaves that open. */
export function liveStreamTiming(environment: Environment = process.env): LiveStreamTiming | null {
  return enabled(environment) ? { stepMs: 3000, lengthMs: 10_000, keepMs: 400 } : null;
}
