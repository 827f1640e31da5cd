import { computeRms, tapSamples } from './audio-graph';
import type { AudioGraph } from './audio-mix';

const TAP_FRAMES = 4096;
const NOISE_FLOOR_BLOCKS = 16;
/** How long speech continues after the last loud block, to include the short silences between words. */
const HANGOVER_MS = 280;
/** How much earlier speech begins than it is detected: the first sound of a word is too quiet. */
const PRE_ROLL_MS = 80;

/**
 * How many blocks an echo may last. Without headphones, the microphone also hears the speakers, a little later and a
 * little longer.
 */
const ECHO_BLOCKS = 6;
/** How much earlier the microphone may hear the speakers than their own sound arrives here. */
const ECHO_AHEAD_MS = 250;
/**
 * These tell speech from other sounds: people are silent for at least one of ten seconds, but most music and noise
 * isn't.
 */
const RECENT_BLOCKS = 120;
const PAUSE_SHARE = 0.1;
const LOUDER_THAN_PAUSE = 5;
const FAINTEST_SPEECH = 0.003;

const speechThreshold = (noiseFloor: number) => Math.max(0.025, 4 * noiseFloor);

export type SpeechSegmenter = ReturnType<typeof createSpeechSegmenter>;
type OnSpeechRange = (startMs: number, endMs: number) => void;

/**
 * Creates a function that takes the level of what the speakers play, and returns whether the microphone may be hearing
 * other people.
 */
function createEchoDetector() {
  let recent: number[] = [];
  return (level: number) => {
    recent = [...recent, level].slice(-RECENT_BLOCKS);
    const pause = recent.toSorted((a, b) => a - b)[Math.floor(PAUSE_SHARE * recent.length)] ?? 0;
    return Math.max(...recent.slice(-ECHO_BLOCKS)) >= Math.max(FAINTEST_SPEECH, LOUDER_THAN_PAUSE * pause);
  };
}

/**
 * Finds the user's speech in the levels of consecutive blocks, without needing a sound device. While others speak, the
 * user's voice can't be told from theirs, so it doesn't count. Before the capture begins, the clock stays at 0.
 */
export function createSpeechDetector(clock: () => number, onRange: OnSpeechRange) {
  let noiseFloor = 0;
  let blocks = 0;
  let start: number | null = null;
  let openUntil = 0;
  const isEcho = createEchoDetector();

  const now = () => Math.max(0, Math.round(clock()));
  function close(at: number) {
    if (start !== null && at > start) onRange(start, at);
    start = null;
  }

  return {
    push(level: number, played = 0) {
      const at = now();
      const mayBeEcho = isEcho(played);
      if (blocks < NOISE_FLOOR_BLOCKS) {
        noiseFloor = (noiseFloor * blocks + level) / (blocks + 1);
        blocks += 1;
      } else {
        // If the user talks from the start, the room seems loud. The first pause shows how quiet it is.
        noiseFloor = Math.min(noiseFloor, level);
      }
      if (mayBeEcho) close(at - ECHO_AHEAD_MS);
      else if (level >= speechThreshold(noiseFloor)) {
        openUntil = at + HANGOVER_MS;
        start ??= Math.max(0, at - PRE_ROLL_MS);
      } else if (start !== null && (at >= openUntil || at === 0)) close(at);
    },
    flush: () => close(now()),
    /** Measures the background noise anew, because each microphone has its own. The echo detector just continues. */
    changeMicrophone() {
      close(now());
      blocks = 0;
    },
  };
}

/** Reports when the user speaks into the microphone, in recorded time. */
export function createSpeechSegmenter({ context, speakers }: AudioGraph, clock: () => number, onRange: OnSpeechRange) {
  const detector = createSpeechDetector(clock, onRange);
  let isPaused = false;
  let endTap = () => {};
  return {
    /** Listens to this microphone instead of the previous one. */
    listen(microphone: MediaStream) {
      detector.changeMicrophone();
      endTap();
      const source = context.createMediaStreamSource(microphone);
      endTap = tapSamples(context, [source, speakers], TAP_FRAMES, (heard, played) => {
        if (!isPaused) detector.push(computeRms(heard), computeRms(played));
      });
    },
    pause() {
      isPaused = true;
    },
    resume() {
      isPaused = false;
    },
    flush: detector.flush,
    stop: () => endTap(),
  };
}
