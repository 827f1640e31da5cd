import { userError } from '../core/user-error';

export type SpeechPriority = ReturnType<typeof createPriority>;

type Background = {
  soundMs: number;
  /** Answers whether it has come to its end, well or not. */
  run: (signal: AbortSignal) => Promise<boolean>;
};

/**
 * A capture has the speech tools, the processor and the memory for itself. Work in the background gives way at once, and
 * begins anew when no capture is left: its audio must be safe on the disk until it has ended. Nobody waits an hour for the
 * text of a minute, so the shortest goes first. `makeRoom` hears of each capture that begins.
 */
export function createPriority(makeRoom: () => unknown = () => {}) {
  const leases = new Set<symbol>();
  const background = new Set<Background>();
  let isAtWork = false;
  let wakeWaiting: (() => void)[] = [];
  let active: AbortController | null = null;

  async function whenNoCapture(): Promise<void> {
    // Between the waking and our turn the next capture may have begun.
    while (leases.size > 0) await new Promise<void>((wake) => wakeWaiting.push(wake));
  }

  async function workOff() {
    if (isAtWork) return;
    isAtWork = true;
    while (background.size > 0) {
      await whenNoCapture();
      // The next one can begin between that answer and here, when there is nothing yet that it could interrupt.
      if (leases.size > 0) continue;
      const next = [...background].reduce((first, other) => (other.soundMs < first.soundMs ? other : first));
      active = new AbortController();
      if (await next.run(active.signal)) background.delete(next);
      active = null;
    }
    isAtWork = false;
  }

  return {
    /** For as long as a capture needs the machine. Answers what ends that; it can be called more than once. */
    captureBegins(): () => void {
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
    isCapturing: () => leases.size > 0,
    whenNoCapture,
    /** Runs one piece of work after another, each as often as captures interrupt it. */
    runBackground: <Result>(soundMs: number, work: (signal: AbortSignal) => Promise<Result>): Promise<Result> =>
      new Promise((resolve, reject) => {
        background.add({
          soundMs,
          async run(signal) {
            try {
              resolve(await work(signal));
            } catch (error) {
              if (signal.aborted) return false;
              reject(error);
            }
            return true;
          },
        });
        void workOff();
      }),
  };
}
