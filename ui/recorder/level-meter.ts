import { binsToBars } from '../media/level-bars';

const EVERY_MS = 50;
const TRANSFORM_SIZE = 512;
const SMOOTHING = 0.55;

/** Tells how loud a stream is, as bars to be drawn. */
export function createLevelMeter(context: AudioContext, stream: MediaStream, onLevels: (bars: number[]) => void) {
  const source = context.createMediaStreamSource(stream);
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
      for (const node of [source, analyser, silence]) node.disconnect();
    },
  };
}
