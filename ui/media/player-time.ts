import { formatClock } from '../format';

export const formatPlayerTime = (seconds: number) =>
  Number.isFinite(seconds) && seconds >= 0 ? formatClock(seconds * 1000) : '0:00';

/**
 * Returns the length in seconds. Recordings without a stored length report "infinite", so the length from the library
 * is used for them.
 */
export function mediaDuration(media: Pick<HTMLMediaElement, 'duration'> | null | undefined, storedMs: number): number {
  const own = media?.duration ?? 0;
  if (Number.isFinite(own) && own > 0) return own;
  return storedMs > 0 ? storedMs / 1000 : 0;
}
