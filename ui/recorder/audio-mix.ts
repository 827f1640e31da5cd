import { connectSystemAudio } from './audio-graph';
import { createMicFeed, type MicFeedOptions } from './mic-feed';

/** Where a capture is heard. What the speakers play goes into the mix by way of a node of its own. */
export type AudioGraph = { context: AudioContext; mix: AudioNode; speakers: AudioNode };

type AudioMixOptions = {
  /** Called once there is something to be heard. */
  graph: () => AudioGraph;
  microphone: Omit<MicFeedOptions, 'graph' | 'stream'> & { stream: MediaStream | null };
};

export type AudioMix = ReturnType<typeof createAudioMix>;

/** Everything that a capture hears, for the level bars. */
export function createAudioMix({ graph, microphone: { stream, ...microphone } }: AudioMixOptions) {
  const microphoneFeed = stream && createMicFeed({ graph, stream, ...microphone });
  let dropSystemSound = () => {};
  return {
    addSystemSound(track: MediaStreamTrack) {
      const { context, speakers } = graph();
      dropSystemSound = connectSystemAudio(context, speakers, track).disconnect;
    },
    dropSystemSound: () => dropSystemSound(),
    disconnect() {
      microphoneFeed?.disconnect();
      dropSystemSound();
    },
  };
}
