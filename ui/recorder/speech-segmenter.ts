import { computeRms, tapSamples } from './audio-graph';

const TAP_FRAMES = 4096;
const NOISE_FLOOR_BLOCKS = 16;
/** Speech goes on through the short silences between words. */
const HANGOVER_MS = 280;
/** The first sound of a word is too quiet to be noticed. */
const PRE_ROLL_MS = 80;

const speechThreshold = (noiseFloor: number) => Math.max(0.025, 4 * noiseFloor);

export type SpeechSegmenter = ReturnType<typeof createSpeechSegmenter>;
type OnSpeechRange = (startMs: number, endMs: number) => void;

/** The rule without the sound device: when the levels of consecutive blocks are speech. */
export function createSpeechDetector(clock: () => number, onRange: OnSpeechRange) {
  let noiseFloor = 0;
  let blocks = 0;
  let start: number | null = null;
  let openUntil = 0;

  const now = () => Math.max(0, Math.round(clock()));
  function close(at: number) {
    if (start !== null && at > start) onRange(start, at);
    start = null;
  }

  return {
    push(level: number) {
      const at = now();
      if (blocks < NOISE_FLOOR_BLOCKS) {
        noiseFloor = (noiseFloor * blocks + level) / (blocks + 1);
        blocks += 1;
      } else {
        // Whoever talked from the start made the room seem loud; the first pause tells how quiet it is.
        noiseFloor = Math.min(noiseFloor, level);
      }
      if (level >= speechThreshold(noiseFloor)) {
        openUntil = at + HANGOVER_MS;
        start ??= Math.max(0, at - PRE_ROLL_MS);
      } else if (start !== null && at >= openUntil) close(at);
    },
    flush: () => close(now()),
  };
}

/** Tells when the user speaks into the microphone, in recorded time. */
export function createSpeechSegmenter(
  context: AudioContext,
  microphone: MediaStream,
  clock: () => number,
  onRange: OnSpeechRange,
) {
  const detector = createSpeechDetector(clock, onRange);
  let isPaused = false;
  const source = context.createMediaStreamSource(microphone);
  const endTap = tapSamples(context, source, TAP_FRAMES, (samples) => {
    if (!isPaused) detector.push(computeRms(samples));
  });
  return {
    pause() {
      isPaused = true;
    },
    resume() {
      isPaused = false;
    },
    flush: detector.flush,
    stop: endTap,
  };
}
