import { mediaSource } from '../../library/media/media-url';
import type { NarrationSection } from '../../library/narration';

/** A larger difference can be heard. Correcting smaller ones would only make the sound stutter. */
const DRIFT_S = 0.35;
const FRAME_WAIT_MS = 180;

const ignored = () => {};

const isApart = (one: number, other: number) => Math.abs(one - other) > DRIFT_S;

/** Keeps a voice-over in sync with its video. Returns a function that ends this. */
export function followVideo(video: HTMLVideoElement, track: HTMLMediaElement) {
  const ending = new AbortController();
  const on = (event: string, act: () => void) => video.addEventListener(event, act, { signal: ending.signal });
  const meet = () => {
    track.currentTime = video.currentTime;
  };
  const play = () => {
    meet();
    track.play().catch(ignored);
  };
  on('timeupdate', () => isApart(track.currentTime, video.currentTime) && meet());
  on('play', play);
  on('pause', () => track.pause());
  on('seeked', meet);
  if (!video.paused) play();
  return () => {
    ending.abort();
    track.pause();
  };
}

/** Returns the first section that can be heard at this moment. */
const sectionAt = (sections: readonly NarrationSection[], atMs: number) =>
  sections.find(({ startMs, durationMs }) => startMs <= atMs && atMs < startMs + durationMs);

/** Plays each narration section at its moment of the video. `sections` returns null while the user is recording. */
export function playNarration(
  video: HTMLVideoElement,
  voice: HTMLMediaElement,
  sections: () => readonly NarrationSection[] | null,
) {
  const ending = new AbortController();
  let loadedId = '';
  const follow = () => {
    const section = sectionAt(sections() ?? [], video.currentTime * 1000);
    if (!section) {
      voice.pause();
      return;
    }
    const offset = video.currentTime - section.startMs / 1000;
    if (loadedId !== section.id) {
      loadedId = section.id;
      voice.src = mediaSource(section.url);
      voice.currentTime = offset;
    } else if (isApart(voice.currentTime, offset)) voice.currentTime = offset;
    if (video.paused) voice.pause();
    else if (voice.paused) voice.play().catch(ignored);
  };
  for (const event of ['play', 'pause', 'seeked', 'timeupdate']) {
    video.addEventListener(event, follow, { signal: ending.signal });
  }
  follow();
  return () => {
    ending.abort();
    voice.pause();
  };
}

/**
 * Makes the video show the frame at `target` after a drag. A paused player may still show the previous frame, so the
 * video plays for an instant without sound. Returns the time at which the player then stands.
 */
export async function settleScrubFrame(video: HTMLVideoElement, target: number): Promise<number> {
  await new Promise((resolve) => {
    video.addEventListener('seeked', resolve, { once: true });
    setTimeout(resolve, video.seeking ? FRAME_WAIT_MS : 0);
  });
  if (isApart(video.currentTime, target)) {
    const { muted } = video;
    video.muted = true;
    await video.play().catch(ignored);
    video.pause();
    video.currentTime = target;
    video.muted = muted;
  }
  return Number.isFinite(video.currentTime) ? video.currentTime : target;
}
