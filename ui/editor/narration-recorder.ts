import { promiseWithTimeout } from '../../core/time-limit';
import type { NarrationTimes } from '../../library/narration';
import { bridge } from '../bridge';
import { listMediaDevices, stopTracks, watchDeviceChanges, watchTrackEnd } from '../recorder/media-tracks';
import { micConstraints } from '../recorder/microphone';

/** How long the microphone may take to deliver sound. Some headsets need a second. */
const LONGEST_OPENING_MS = 10_000;
/** Shorter sections can't contain a word. Dragging through a playing video leaves many of them. */
const SHORTEST_SECTION_MS = 200;

export type Spoken = { times: NarrationTimes; clip: Blob };

const atMs = (video: HTMLVideoElement) => Math.round(video.currentTime * 1000);

const happens = (target: EventTarget, event: string) =>
  new Promise((resolve) => target.addEventListener(event, resolve, { once: true }));

/** Opens the microphone and waits until it delivers sound, because a recorder only starts with the first sound. */
export async function openMicrophone(): Promise<MediaStream> {
  const settings = await bridge()
    .getSettings()
    .catch(() => null);
  const audio = micConstraints('', settings?.micNoiseSuppression !== false);
  const microphone = await navigator.mediaDevices.getUserMedia({ audio });
  try {
    const recorder = new MediaRecorder(microphone);
    const heard = happens(recorder, 'start');
    recorder.start();
    await promiseWithTimeout(heard, LONGEST_OPENING_MS, 'Nothing is heard.');
    recorder.stop();
    return microphone;
  } catch (error) {
    stopTracks(microphone);
    throw error;
  }
}

/** Returns the length of a clip in milliseconds. Clips of a `MediaRecorder` often don't contain it. */
async function probeAudioDuration(clip: Blob, fallbackMs: number): Promise<number> {
  const audio = new Audio();
  audio.preload = 'metadata';
  audio.src = URL.createObjectURL(clip);
  await Promise.race([happens(audio, 'loadedmetadata'), happens(audio, 'error')]);
  URL.revokeObjectURL(audio.src);
  return Number.isFinite(audio.duration) ? Math.round(audio.duration * 1000) : fallbackMs;
}

/** Records a section that begins at the current moment of the video. */
function recordSection(microphone: MediaStream, video: HTMLVideoElement) {
  const recorder = new MediaRecorder(microphone);
  const pieces: Blob[] = [];
  let startMs = 0;
  let startedAt = Number.POSITIVE_INFINITY;
  recorder.addEventListener('start', () => {
    startMs = atMs(video);
    startedAt = performance.now();
  });
  recorder.addEventListener('dataavailable', ({ data }) => data.size && pieces.push(data));

  async function finish(): Promise<Spoken | null> {
    await happens(recorder, 'stop');
    const spokenMs = Math.round(performance.now() - startedAt);
    const clip = new Blob(pieces, { type: recorder.mimeType || 'audio/webm' });
    if (!clip.size || spokenMs < SHORTEST_SECTION_MS) return null;
    return { times: { id: crypto.randomUUID(), startMs, durationMs: await probeAudioDuration(clip, spokenMs) }, clip };
  }
  const finished = finish();
  recorder.start();
  return { recorder, finished };
}

type Outside = {
  /** Reports whether the user is being recorded. Recording pauses with the video. */
  onHearing: (isHearing: boolean) => void;
  /** Called when the microphone delivers no more sound. */
  onLost: () => void;
};

/**
 * Records what the user says over a video, in sections. A section ends when the video pauses or jumps, and the next one
 * begins when playback continues. This way, every word belongs to the picture that was visible.
 */
export function createNarrationRecorder(microphone: MediaStream, { onHearing, onLost }: Outside) {
  const sections: Promise<Spoken | null>[] = [];
  let current: MediaRecorder | null = null;
  let leaveFilm = () => {};
  let followed: HTMLVideoElement | null = null;
  /** If the only microphone is unplugged, its track goes on. It's silent, or hears the video from the speakers. */
  async function devicesChanged() {
    const devices = await listMediaDevices();
    if (devices.length > 0 && !devices.some(({ kind }) => kind === 'audioinput')) onLost();
  }
  const endWatches = [
    watchDeviceChanges(() => void devicesChanged()),
    ...microphone.getTracks().map((track) => watchTrackEnd(track, onLost)),
  ];

  function beginSection(video: HTMLVideoElement) {
    if (current) return;
    if (!microphone.active) return onLost();
    const { recorder, finished } = recordSection(microphone, video);
    current = recorder;
    sections.push(finished);
    // If this recorder wasn't stopped by `endSection`, its microphone is gone.
    recorder.addEventListener('stop', () => current === recorder && onLost());
    onHearing(true);
  }
  function endSection() {
    const ended = current;
    current = null;
    if (ended && ended.state !== 'inactive') ended.stop();
  }

  return {
    microphone,

    /** Records while this video plays. Returns a function that ends this. */
    follow(video: HTMLVideoElement) {
      if (followed === video) return leaveFilm;
      leaveFilm();
      followed = video;
      const leaving = new AbortController();
      const on = (event: string, act: () => void) => video.addEventListener(event, act, { signal: leaving.signal });
      const { playbackRate } = video;
      // At another speed, the words would be heard at the wrong moments of the video.
      const slow = () => {
        video.playbackRate = 1;
      };
      const plays = () => {
        if (!video.paused && !video.seeking && video.readyState > video.HAVE_CURRENT_DATA) beginSection(video);
      };
      const stands = () => {
        endSection();
        onHearing(false);
      };
      on('ratechange', slow);
      on('playing', plays);
      on('seeked', plays);
      on('seeking', endSection);
      on('pause', stands);
      on('waiting', stands);
      slow();
      plays();
      leaveFilm = () => {
        if (leaving.signal.aborted) return;
        leaving.abort();
        followed = null;
        endSection();
        video.playbackRate = playbackRate;
      };
      return leaveFilm;
    },

    /** Releases the video and the microphone, and returns everything that was said. */
    async end(): Promise<Spoken[]> {
      leaveFilm();
      for (const endWatch of endWatches) endWatch();
      const spoken = await Promise.all(sections);
      stopTracks(microphone);
      return spoken.filter((section) => section !== null);
    },
  };
}

export type NarrationRecorder = ReturnType<typeof createNarrationRecorder>;
