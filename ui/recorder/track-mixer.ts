import { createFirstWordsLimiter } from './first-words';
import { isTrackLive } from './media-tracks';
import { createCentring } from './one-sided';
import { createSoundTimeline, type SoundPiece } from './sound-timeline';
import { readTrack } from './track-reader';

/** How many pieces of sound may wait while the page is busy: five seconds. */
const SOUNDS_WAITING = 500;
const DELIVER_EVERY_MS = 100;
/** How long to wait for the sound of a device. After that, it is taken to be silent. */
const ARRIVES_WITHIN_MS = 2000;

type Correction = (planes: Float32Array[], sampleRate: number) => Float32Array[];

/** Corrects what is wrong with the sound of a microphone. All other sounds stay as they are. */
function correctionFor(name: string, track: MediaStreamTrack): Correction {
  if (name !== 'microphone') return (planes) => planes;
  return track.getSettings().autoGainControl ? createFirstWordsLimiter() : createCentring();
}

/**
 * Mixes several tracks into one sound without gaps. Each track is placed by the time at which it was captured, on the
 * clock of `performance.now`. Where a track delivers nothing, it is silent.
 */
export function createTrackMixer(onSound: (piece: SoundPiece) => void) {
  const timeline = createSoundTimeline(performance.now());
  /**
   * Until when each track has delivered sound, and how often the timer has fired since. Unlike a clock, the timer
   * stands still while the page is busy.
   */
  const heard = new Map<MediaStreamTrack, { until: number; turns: number }>();
  const readers = new Map<string, () => void>();

  function heardByAll() {
    const now = performance.now();
    const times = [...heard.values()].map(({ until, turns }) =>
      turns * DELIVER_EVERY_MS < ARRIVES_WITHIN_MS ? until : Math.max(until, now - ARRIVES_WITHIN_MS),
    );
    return Math.min(now, ...times);
  }

  function deliver(until: number) {
    for (let piece = timeline.take(until); piece; piece = timeline.take(until)) onSound(piece);
  }
  const timer = setInterval(() => {
    for (const track of heard.values()) track.turns += 1;
    deliver(heardByAll());
  }, DELIVER_EVERY_MS);

  return {
    /** Adds a track, at any time. It replaces the previous track with the same name. */
    listen(name: string, track: MediaStreamTrack) {
      readers.get(name)?.();
      // A device can be unplugged before the recording begins, and the browser throws an error for its track.
      if (!isTrackLive(track)) return;
      heard.set(track, { until: performance.now(), turns: 0 });
      const correct = correctionFor(name, track);
      const end = readTrack<AudioData>({
        track,
        waiting: SOUNDS_WAITING,
        take(data, takenAt) {
          const { numberOfFrames, numberOfChannels, sampleRate } = data;
          const planes = Array.from({ length: numberOfChannels }, (_, planeIndex) => {
            const plane = new Float32Array(numberOfFrames);
            data.copyTo(plane, { planeIndex, format: 'f32-planar' });
            return plane;
          });
          data.close();
          heard.set(track, { until: timeline.add(name, correct(planes, sampleRate), sampleRate, takenAt), turns: 0 });
        },
        ended: () => heard.delete(track),
      });
      readers.set(name, end);
    },

    /** Resolves when all sound up to the given time has been passed to `onSound`. */
    async finish(at: number) {
      while (heardByAll() < at) await new Promise((resolve) => setTimeout(resolve, 10));
      deliver(at);
    },
    close() {
      clearInterval(timer);
      for (const end of readers.values()) end();
    },
  };
}
