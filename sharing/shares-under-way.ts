import type { QuitBlockers } from '../core/quit-blockers';
import { told } from '../core/told-failures';
import { userError } from '../core/user-error';

/** How long a share may take to end after the user has cancelled it. Then nobody waits for it any more. */
const ENDS_WITHIN_MS = 1_000;

export type SharesUnderWay = ReturnType<typeof createSharesUnderWay>;

/** The recordings that are being sent to somebody now. */
export function createSharesUnderWay(quitBlockers: QuitBlockers) {
  const running = new Map<Promise<unknown>, { recordingId: string; stop: AbortController }>();
  return {
    /** Runs a share. The signal is aborted when the user cancels, but what was sent before stays sent. */
    run<Result>(recordingId: string, share: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
      const stop = new AbortController();
      const { signal } = stop;
      const sharing = share(signal).finally(() => running.delete(sharing));
      running.set(sharing, { recordingId, stop });
      const givenUp = new Promise<never>((_, reject) => {
        signal.addEventListener('abort', () => setTimeout(() => reject(signal.reason), ENDS_WITHIN_MS));
      });
      const awaited = Promise.race([sharing, givenUp]);
      quitBlockers.during('share', awaited);
      return awaited;
    },

    /** Other recordings are still sent: a capture may have closed their dialog, so nobody could cancel them. */
    cancel(recordingId: string) {
      for (const share of running.values()) {
        if (share.recordingId === recordingId) share.stop.abort(userError(...told.shareCancelled));
      }
    },

    /** Resolves when everything that is being sent now has arrived or failed. */
    whenOver: () => Promise.allSettled(running.keys()),
  };
}
