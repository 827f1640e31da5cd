import type { QuitBlockers } from '../core/quit-blockers';
import { told } from '../core/told-failures';
import { userError } from '../core/user-error';

/** How long a share may take to end after the user has cancelled it. Then nobody waits for it any more. */
const ENDS_WITHIN_MS = 1_000;

export type SharesUnderWay = ReturnType<typeof createSharesUnderWay>;

/** The recordings that are being sent to somebody now. */
export function createSharesUnderWay(quitBlockers: QuitBlockers) {
  const running = new Map<Promise<unknown>, AbortController>();
  return {
    /** Runs a share. The signal is aborted when the user cancels, but what was sent before stays sent. */
    run<Result>(share: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
      const stop = new AbortController();
      const { signal } = stop;
      const sharing = share(signal).finally(() => running.delete(sharing));
      running.set(sharing, stop);
      const givenUp = new Promise<never>((_, reject) => {
        signal.addEventListener('abort', () => setTimeout(() => reject(signal.reason), ENDS_WITHIN_MS));
      });
      const awaited = Promise.race([sharing, givenUp]);
      quitBlockers.during('share', awaited);
      return awaited;
    },

    cancel() {
      for (const stop of running.values()) stop.abort(userError(...told.shareCancelled));
    },

    /** Resolves when everything that is being sent now has arrived or failed. */
    whenOver: () => Promise.allSettled(running.keys()),
  };
}
