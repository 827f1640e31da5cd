import { binsToBars } from '../media/level-bars';

const EVERY_MS = 50;
const TRANSFORM_SIZE = 512;
const SMOOTHING = 0.55;

/** Measures how loud a node of an audio graph is, as bars to be drawn. */
export function createLevelMeter(context: AudioContext, source: AudioNode, onLevels: (bars: number[]) => void) {
  const analyser = context.createAnalyser();
  analyser.fftSize = TRANSFORM_SIZE;
  analyser.smoothingTimeConstant = SMOOTHING;
  const silence = context.createGain();
  silence.gain.value = 0;
  source.connect(analyser).connect(silence).connect(context.destination);
  const bins = new Uint8Array(analyser.frequencyBinCount);
  const timer = setInterval(() => {
    analyser.getByteFrequencyData(bins);
    onLevels(binsToBars(bins));
  }, EVERY_MS);
  return {
    stop() {
      clearInterval(timer);
      source.disconnect(analyser);
      for (const node of [analyser, silence]) node.disconnect();
    },
  };
}
