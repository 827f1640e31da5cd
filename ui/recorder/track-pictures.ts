import type { Rectangle } from '../../platform';
import { isLive } from './media-tracks';
import { readTrack } from './track-reader';
import { withoutShadow } from './window-shadow';

/** A few, so that a busy moment of the page costs no picture. */
const WAITING = 4;
/** Engines stand in with a picture of this size for a display that they don't get. */
const NOTHING_PX = 2;
const LOOKS_AGAIN_AFTER_MS = 500;

export type TrackPicture = { frame: VideoFrame; takenAt: number };
export type TrackPictures = ReturnType<typeof createTrackPictures>;

/**
 * The pictures of a display or a camera as they are taken. A video element would draw each of them, for nobody. Those of a
 * window come without its shadow.
 */
export function createTrackPictures(findWindow?: () => Promise<Rectangle | null>) {
  let latest: TrackPicture | null = null;
  const listeners = new Set<() => void>();
  let unfollow = () => {};
  let looking: ReturnType<typeof setInterval> | undefined;

  function take(frame: VideoFrame, takenAt: number) {
    if (frame.displayWidth <= NOTHING_PX || frame.displayHeight <= NOTHING_PX) return frame.close();
    clearInterval(looking);
    latest?.frame.close();
    latest = { frame, takenAt };
    for (const listener of [...listeners]) listener();
  }

  function look(track: MediaStreamTrack) {
    unfollow();
    const taken = findWindow ? withoutShadow(findWindow, take) : take;
    unfollow = readTrack({ track, waiting: WAITING, take: taken });
  }

  function forget() {
    clearInterval(looking);
    unfollow();
    latest?.frame.close();
    latest = null;
  }

  function onPicture(listener: () => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  return {
    onPicture,
    /** Closed with the next one. Whoever holds several makes the engine stop capturing. */
    latest: () => latest,
    /**
     * The first picture of a screen that a Wayland desktop shares can come before anybody looks, and as long as nothing
     * changes there is no other. But the browser shows it once more to whoever looks anew.
     */
    follow(track: MediaStreamTrack, { isShared = false }: { isShared?: boolean } = {}) {
      clearInterval(looking);
      look(track);
      if (isShared) looking = setInterval(() => isLive(track) && look(track), LOOKS_AGAIN_AFTER_MS);
    },
    /** The next picture that was taken after a moment. */
    takenAfter(momentMs: number): Promise<TrackPicture> {
      return new Promise((resolve) => {
        const end = onPicture(look);
        function look() {
          if (!latest || latest.takenAt <= momentMs) return;
          end();
          resolve(latest);
        }
        look();
      });
    },
    /** Nothing is shown any more until another track is followed. */
    forget,
    stop() {
      forget();
      listeners.clear();
    },
  };
}
