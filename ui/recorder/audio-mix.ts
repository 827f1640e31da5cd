import { connectSystemAudio } from './audio-graph';
import { createMicFeed, type MicFeedOptions } from './mic-feed';

/** The audio graph of a capture. System sound goes through `speakers`, a node of its own, into the mix. */
export type AudioGraph = { context: AudioContext; mix: AudioNode; speakers: AudioNode };

type AudioMixOptions = {
  /** Called as soon as there is sound to connect. */
  graph: () => AudioGraph;
  microphone: Omit<MicFeedOptions, 'graph' | 'stream'> & { stream: MediaStream | null };
};

export type AudioMix = ReturnType<typeof createAudioMix>;

/** Mixes the microphone and the system sound of a capture, to show their level. */
export function createAudioMix({ graph, microphone: { stream, ...microphone } }: AudioMixOptions) {
  const microphoneFeed = stream && createMicFeed({ graph, stream, ...microphone });
  let dropSystemSound = () => {};
  return {
    changeMicrophone: (deviceId: string) => microphoneFeed?.change(deviceId),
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
