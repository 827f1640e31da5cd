import type { Rectangle } from '../../platform';
import { isTrackLive } from './media-tracks';
import { readTrack } from './track-reader';
import { withoutShadow } from './window-shadow';

/** How many frames may wait, so that none is lost while the page is busy for a moment. */
const WAITING = 4;
/** Browsers deliver frames of this size for a display that they can't capture. */
const NOTHING_PX = 2;
const NEW_READER_AFTER_MS = 500;

export type TrackPicture = { frame: VideoFrame; takenAt: number };
export type TrackPictures = ReturnType<typeof createTrackPictures>;

/**
 * Reads the frames of a display or a camera as they are captured. A video element would also draw each of them, for
 * nothing. With `findWindow`, frames come without the shadow of the recorded window.
 */
export function createTrackPictures(findWindow?: () => Promise<Rectangle | null>) {
  let latest: TrackPicture | null = null;
  const listeners = new Set<() => void>();
  let endReader = () => {};
  let readerTimer: ReturnType<typeof setInterval> | undefined;

  function take(frame: VideoFrame, takenAt: number) {
    if (frame.displayWidth <= NOTHING_PX || frame.displayHeight <= NOTHING_PX) return frame.close();
    clearInterval(readerTimer);
    latest?.frame.close();
    latest = { frame, takenAt };
    for (const listener of [...listeners]) listener();
  }

  function startReader(track: MediaStreamTrack) {
    endReader();
    const taken = findWindow ? withoutShadow(findWindow, take) : take;
    endReader = readTrack({ track, waiting: WAITING, take: taken });
  }

  function forget() {
    clearInterval(readerTimer);
    endReader();
    latest?.frame.close();
    latest = null;
  }

  function onPicture(listener: () => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  return {
    onPicture,
    /**
     * The latest frame. It is closed when the next one arrives, because the browser stops capturing if a page keeps
     * several.
     */
    latest: () => latest,
    /**
     * Reads the frames of a track. `isShared` is for screens that a Wayland desktop shares: the first frame may arrive
     * before anything reads it, and no other follows until something changes. But each new reader gets that frame
     * again, so new readers are started until a frame arrives.
     */
    follow(track: MediaStreamTrack, { isShared = false }: { isShared?: boolean } = {}) {
      clearInterval(readerTimer);
      startReader(track);
      if (!isShared) return;
      readerTimer = setInterval(() => isTrackLive(track) && startReader(track), NEW_READER_AFTER_MS);
    },
    /** Resolves with the first frame that was captured after the given time. */
    takenAfter(momentMs: number): Promise<TrackPicture> {
      return new Promise((resolve) => {
        const end = onPicture(check);
        function check() {
          if (!latest || latest.takenAt <= momentMs) return;
          end();
          resolve(latest);
        }
        check();
      });
    },
    /** Stops reading and forgets the latest frame, until another track is followed. */
    forget,
    stop() {
      forget();
      listeners.clear();
    },
  };
}
