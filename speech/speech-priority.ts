import { userError } from '../core/user-error';

export type SpeechPriority = ReturnType<typeof createPriority>;

type Background = {
  soundMs: number;
  /** Resolves to whether the work is finished, successfully or not. False if a capture has interrupted it. */
  run: (signal: AbortSignal) => Promise<boolean>;
};

/**
 * Gives captures priority, so that they have the speech tools, the processor and the memory to themselves. Work in the
 * background stops as soon as a capture begins, and starts over after the last one ends, so its audio must stay on disk
 * until it is finished. The shortest recording goes first, because nobody wants to wait an hour for the text of a
 * minute. `makeRoom` is called whenever a capture begins.
 */
export function createPriority(makeRoom: () => unknown = () => {}) {
  const leases = new Set<symbol>();
  const background = new Set<Background>();
  let isAtWork = false;
  let wakeWaiting: (() => void)[] = [];
  let active: AbortController | null = null;

  async function whenNoCapture(): Promise<void> {
    // Another capture may have begun since this promise was resolved.
    while (leases.size > 0) await new Promise<void>((wake) => wakeWaiting.push(wake));
  }

  async function workOff() {
    if (isAtWork) return;
    isAtWork = true;
    while (background.size > 0) {
      await whenNoCapture();
      // A capture may have begun just now, when there was no work yet that it could interrupt.
      if (leases.size > 0) continue;
      const next = [...background].reduce((first, other) => (other.soundMs < first.soundMs ? other : first));
      active = new AbortController();
      if (await next.run(active.signal)) background.delete(next);
      active = null;
    }
    isAtWork = false;
  }

  return {
    /** Reserves the machine for a capture. Returns a function that ends this, which can be called more than once. */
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
    /** Queues work in the background, which runs one at a time. Work that a capture interrupts starts over later. */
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
