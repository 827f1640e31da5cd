import { isTrackLive } from './media-tracks';

/** Functions for the audio graph of a capture. */

type Disconnect = () => void;

/**
 * Passes the raw samples of one or more sources to `onBlock`, block by block, without playing them. An audio node runs
 * only while it is connected to an output, so the samples are also sent to the speakers at zero volume.
 */
export function tapSamples(
  context: BaseAudioContext,
  tapped: AudioNode | readonly AudioNode[],
  blockFrames: number,
  onBlock: (...blocks: Float32Array[]) => void,
): Disconnect {
  const sources = [tapped].flat();
  const inputs = new ChannelMergerNode(context, { numberOfInputs: sources.length });
  const tap = context.createScriptProcessor(blockFrames, sources.length, 1);
  const silence = context.createGain();
  silence.gain.value = 0;
  tap.onaudioprocess = ({ inputBuffer }) => onBlock(...sources.map((_, input) => inputBuffer.getChannelData(input)));
  for (const [input, source] of sources.entries()) source.connect(inputs, 0, input);
  inputs.connect(tap);
  tap.connect(silence);
  silence.connect(context.destination);
  return () => {
    tap.onaudioprocess = null;
    for (const [from, to] of [
      ...sources.map((source) => [source, inputs] as const),
      [inputs, tap],
      [tap, silence],
      [silence, context.destination],
    ] as const) {
      try {
        from.disconnect(to);
      } catch {
        // No longer connected.
      }
    }
  };
}

/** Returns the loudness of a block, from 0 (silence) to 1 (the maximum). */
export function computeRms(samples: ArrayLike<number>): number {
  if (samples.length === 0) return 0;
  let sum = 0;
  for (let i = 0; i < samples.length; i += 1) sum += (samples[i] as number) ** 2;
  return Math.sqrt(sum / samples.length);
}

export function connectSystemAudio(
  context: AudioContext,
  mix: AudioNode,
  track: MediaStreamTrack | null | undefined,
): { live: boolean; disconnect: Disconnect } {
  const notLive = { live: false, disconnect: () => {} };
  if (!isTrackLive(track)) return notLive;
  try {
    const source = context.createMediaStreamSource(new MediaStream([track]));
    source.connect(mix);
    return {
      live: true,
      disconnect() {
        try {
          source.disconnect();
        } catch {
          // The audio graph is already closed.
        }
      },
    };
  } catch {
    return notLive;
  }
}

/**
 * Resumes an audio graph that has stopped, for example after another program took over the sound device or the computer
 * slept.
 */
export function keepAudioContextRunning(context: AudioContext, mayResume: () => boolean): Disconnect {
  const changed = () => {
    const state: string = context.state;
    if ((state === 'suspended' || state === 'interrupted') && mayResume()) void context.resume().catch(() => {});
  };
  context.addEventListener('statechange', changed);
  return () => context.removeEventListener('statechange', changed);
}
