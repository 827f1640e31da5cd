import type { QuitBlockers } from '../core/quit-blockers';
import { told } from '../core/told-failures';
import { userError } from '../core/user-error';

/** How long a share may take to end after the user has cancelled it. Then nobody waits for it any more. */
const ENDS_WITHIN_MS = 1_000;

type Share = {
  recordingId: string;
  stop: AbortController;
  /** The user gets a file on this computer, and nothing is sent to anybody. */
  isOwnCopy: boolean;
};

export type SharesUnderWay = ReturnType<typeof createSharesUnderWay>;

/** The recordings that are being sent to somebody now. */
export function createSharesUnderWay(quitBlockers: QuitBlockers) {
  const running = new Map<Promise<unknown>, Share>();
  function cancel(isUnwanted: (share: Share) => boolean) {
    for (const share of running.values()) if (isUnwanted(share)) share.stop.abort(userError(...told.shareCancelled));
  }
  return {
    /** Runs a share. The signal is aborted when the user cancels, but what was sent before stays sent. */
    run<Result>(
      recordingId: string,
      share: (signal: AbortSignal) => Promise<Result>,
      { isOwnCopy = false } = {},
    ): Promise<Result> {
      const stop = new AbortController();
      const { signal } = stop;
      const sharing = share(signal).finally(() => running.delete(sharing));
      running.set(sharing, { recordingId, stop, isOwnCopy });
      const givenUp = new Promise<never>((_, reject) => {
        signal.addEventListener('abort', () => setTimeout(() => reject(signal.reason), ENDS_WITHIN_MS));
      });
      const awaited = Promise.race([sharing, givenUp]);
      quitBlockers.during('share', awaited);
      return awaited;
    },

    /** Other recordings are still sent: a capture may have closed their dialog, so nobody could cancel them. */
    cancel: (recordingId: string) => cancel((share) => share.recordingId === recordingId),

    /**
     * Call this before a recording is deleted. A file that the user is saving of it is still finished, because it will be
     * the only copy.
     */
    stopSending: (recordingId: string) => cancel((share) => share.recordingId === recordingId && !share.isOwnCopy),

    /** Resolves when everything that is being sent now has arrived or failed. */
    whenOver: () => Promise.allSettled(running.keys()),
  };
}
