import type { LostAtEnd } from '../core/lost-at-end';
import { told } from '../core/told-failures';
import { userError } from '../core/user-error';

/** Once the user has cancelled, a share may still end by itself, as it will; then nobody waits for it any more. */
const ENDS_WITHIN_MS = 1_000;

export type SharesUnderWay = ReturnType<typeof createSharesUnderWay>;

/** The recordings that are on their way to somebody now. */
export function createSharesUnderWay(lostAtEnd: LostAtEnd) {
  const running = new Map<Promise<unknown>, AbortController>();
  return {
    /** The signal says that the user wants it no longer; what has been sent by then stays sent. */
    run<Result>(share: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
      const stop = new AbortController();
      const { signal } = stop;
      const sharing = share(signal).finally(() => running.delete(sharing));
      running.set(sharing, stop);
      const givenUp = new Promise<never>((_, reject) => {
        signal.addEventListener('abort', () => setTimeout(() => reject(signal.reason), ENDS_WITHIN_MS));
      });
      const awaited = Promise.race([sharing, givenUp]);
      lostAtEnd.during('share', awaited);
      return awaited;
    },

    cancel() {
      for (const stop of running.values()) stop.abort(userError(...told.shareCancelled));
    },

    /** Settles once everything has arrived, or failed, that is on its way now. */
    whenOver: () => Promise.allSettled(running.keys()),
  };
}
