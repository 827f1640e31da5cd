/**
 * The lite tier: the smallest speech model, the light speaker separation, long steps for live captions and the small
 * text model, with only one of them in memory at a time. It is on unless the environment turns it off.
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

/** How often live captions listen, and to how much sound at a time; null if the lite tier is off. */
export function liveStreamTiming(environment: Environment = process.env): LiveStreamTiming | null {
  return enabled(environment) ? { stepMs: 3000, lengthMs: 10_000, keepMs: 400 } : null;
}
