import { BYTES_PER_SAMPLE, pcmLevel, SAMPLE_RATE } from '../speech/pcm';

/** Quieter audio is silence. */
const STREAM_SPEECH_RMS = Number(process.env.TAVLO_STREAM_SPEECH_RMS) || 50;

/** Speech is at least this many times louder than the background noise. */
const ABOVE_NOISE = 2;
/** How much the noise level may rise from one piece to the next. It falls at once when a piece is quieter. */
const NOISE_GROWTH = 1.01;

/** Returns a function that measures how loud each piece of audio is, and whether somebody speaks in it. */
export function createSpeechDetector() {
  let noise = 1;
  return (audio: Uint8Array) => {
    const level = pcmLevel(audio);
    noise = Math.max(1, Math.min(level, noise * NOISE_GROWTH));
    return { level, isSpeech: level >= Math.max(STREAM_SPEECH_RMS, ABOVE_NOISE * noise) };
  };
}

type Piece = { audio: Uint8Array; startMs: number; endMs: number; level: number; isSpeech: boolean };

/** Keeps the newest audio of a capture, in the pieces in which it arrived, and where somebody speaks in it. */
export function createRecentAudio(keptMs: number) {
  const listen = createSpeechDetector();
  let pieces: Piece[] = [];
  let beganMs = 0;
  let samples = 0;
  let speechEndMs = Number.NEGATIVE_INFINITY;
  let soundEndMs = Number.NEGATIVE_INFINITY;

  const endMs = () => beganMs + (samples / SAMPLE_RATE) * 1000;

  return {
    add(audio: Uint8Array, offsetMs: number) {
      if (samples === 0) beganMs = offsetMs;
      const startMs = endMs();
      samples += Math.floor(audio.length / BYTES_PER_SAMPLE);
      const heard = listen(audio);
      if (heard.isSpeech) speechEndMs = endMs();
      if (heard.level >= STREAM_SPEECH_RMS) soundEndMs = endMs();
      pieces.push({ audio, startMs, endMs: endMs(), ...heard });
      if (endMs() - (pieces[0]?.startMs ?? 0) > keptMs) pieces.shift();
    },
    /** Start of the oldest piece that is still kept. */
    startMs: () => pieces[0]?.startMs ?? endMs(),
    endMs,
    /** Where the latest speech ended, or ends so far. */
    speechEndMs: () => speechEndMs,
    /** Where the latest sound ended that was not silence. */
    soundEndMs: () => soundEndMs,

    /** Returns all pieces that overlap with this time, and where the first of them begins. */
    between(fromMs: number, toMs: number) {
      const found = pieces.filter((piece) => piece.endMs > fromMs && piece.startMs < toMs);
      return { startMs: found[0]?.startMs ?? fromMs, audio: Buffer.concat(found.map(({ audio }) => audio)) };
    },

    /** The best place to cut: the middle of the quietest piece; null when somebody speaks all the time. */
    pauseBetween(fromMs: number, toMs: number): number | null {
      const near = pieces.filter((piece) => piece.endMs > fromMs && piece.startMs < toMs && !piece.isSpeech);
      const quietest = near.sort((a, b) => a.level - b.level)[0];
      return quietest ? (quietest.startMs + quietest.endMs) / 2 : null;
    },

    forgetBefore(ms: number) {
      const first = pieces.findIndex((piece) => piece.endMs > ms);
      pieces = first === -1 ? [] : pieces.slice(first);
    },
  };
}
