import { isLive } from './media-tracks';

/** Small parts of a capture's audio graph. */

type Disconnect = () => void;

/**
 * Hands over the raw samples of one source or several, block by block, without making a sound. A node runs only while it
 * leads somewhere, hence the way through a gain of nothing into the speakers.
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
        // Not connected any more.
      }
    }
  };
}

/** The loudness of a block: 0 is silence, 1 as loud as can be. */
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
  if (!isLive(track)) return notLive;
  try {
    const source = context.createMediaStreamSource(new MediaStream([track]));
    source.connect(mix);
    return {
      live: true,
      disconnect() {
        try {
          source.disconnect();
        } catch {
          // Its graph is gone.
        }
      },
    };
  } catch {
    return notLive;
  }
}

/** Another program that takes the sound device over, or a sleep, leaves an audio graph standing still. */
export function keepAudioContextRunning(context: AudioContext, mayResume: () => boolean): Disconnect {
  const changed = () => {
    const state: string = context.state;
    if ((state === 'suspended' || state === 'interrupted') && mayResume()) void context.resume().catch(() => {});
  };
  context.addEventListener('statechange', changed);
  return () => context.removeEventListener('statechange', changed);
}
