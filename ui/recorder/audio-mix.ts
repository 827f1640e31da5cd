import { connectSystemAudio } from './audio-graph';
import { createMicFeed, type MicFeedOptions } from './mic-feed';

type AudioMixOptions = {
  context: AudioContext;
  microphone: Omit<MicFeedOptions, 'ctx' | 'dest' | 'stream'> & { stream: MediaStream | null };
  systemTrack: MediaStreamTrack | null;
};

export type AudioMix = ReturnType<typeof createAudioMix>;

/** Everything that a take hears, in one track. */
export function createAudioMix({ context, microphone: { stream, ...microphone }, systemTrack }: AudioMixOptions) {
  const mix = context.createMediaStreamDestination();
  // An encoder waits for a track that never says anything, so there is always silence to be heard.
  const silence = context.createGain();
  silence.gain.value = 0;
  const oscillator = context.createOscillator();
  oscillator.connect(silence);
  silence.connect(mix);
  oscillator.start();

  const microphoneFeed = stream && createMicFeed({ ctx: context, dest: mix, stream, ...microphone });
  const system = connectSystemAudio(context, mix, systemTrack);
  return {
    node: mix,
    stream: mix.stream,
    hasSystemSound: system.live,
    dropSystemSound: system.disconnect,
    /** Leaves only the silence. */
    disconnect() {
      microphoneFeed?.disconnect();
      system.disconnect();
    },
  };
}
