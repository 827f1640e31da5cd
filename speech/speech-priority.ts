import { oneAfterAnother } from '../core/one-after-another';
import { userError } from '../core/user-error';

export type SpeechPriority = ReturnType<typeof createPriority>;

/**
 * A capture has the speech tools, the processor and the memory for itself. Work in the background gives way at once, and
 * begins anew when no capture is left: its audio must be safe on the disk until it has ended. `makeRoom` hears of each
 * capture that begins.
 */
export function createPriority(makeRoom: () => unknown = () => {}) {
  const leases = new Set<symbol>();
  const inTurn = oneAfterAnother();
  let wakeWaiting: (() => void)[] = [];
  let active: AbortController | null = null;

  async function waitForIdle(): Promise<void> {
    // Between the waking and our turn the next capture may have begun.
    while (leases.size > 0) await new Promise<void>((wake) => wakeWaiting.push(wake));
  }

  async function untilDone<Result>(work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    for (;;) {
      await waitForIdle();
      const attempt = new AbortController();
      active = attempt;
      try {
        return await work(attempt.signal);
      } catch (error) {
        if (!attempt.signal.aborted) throw error;
      } finally {
        active = null;
      }
    }
  }

  return {
    /** For as long as a capture needs the machine. Answers what ends that; it can be called more than once. */
    beginLive(): () => void {
      const lease = Symbol('live');
      leases.add(lease);
      active?.abort(userError('SPEECH_PREEMPTED', 'Background transcription paused for live recording'));
      makeRoom();
      return () => {
        if (!leases.delete(lease) || leases.size > 0) return;
        const waiting = wakeWaiting;
        wakeWaiting = [];
        for (const wake of waiting) wake();
      };
    },
    liveCount: () => leases.size,
    waitForIdle,
    /** Runs one piece of work after another, each as often as captures interrupt it. */
    runBackground: <Result>(work: (signal: AbortSignal) => Promise<Result>): Promise<Result> =>
      inTurn(() => untilDone(work)),
  };
}
