import { userError } from '../core/user-error';

export type SpeechPriority = ReturnType<typeof createPriority>;

/** Work that runs beside a capture must leave the speech server to its captions. */
export type BackgroundWork<Result> = (signal: AbortSignal, isBesideCapture: boolean) => Promise<Result>;

type Background = {
  soundMs: number;
  /** Resolves to whether the work is finished, successfully or not. False if a capture has interrupted it. */
  run: BackgroundWork<boolean>;
};

/**
 * How long work waits before it begins beside a capture, because it then stays slow until its end. The capture may be
 * cancelled at once, or be over already: its recorder closes only after its transcription has been queued.
 */
const CAPTURE_LASTS_MS = 10_000;

/**
 * Gives captures priority. Work in the background has the speech tools to itself while nothing is captured. When a
 * capture begins, it is interrupted and starts over, so its audio must stay on disk until it is finished. If the machine
 * has room for both, it then runs beside that capture and all later ones. Otherwise, it waits until the last one ends.
 * The shortest recording goes first, because nobody wants to wait an hour for the text of a minute. `makeRoom` is called
 * whenever a capture begins.
 */
export function createPriority(makeRoom: () => unknown = () => {}, hasRoomBesideCapture = () => false) {
  const leases = new Set<symbol>();
  const background = new Set<Background>();
  let isAtWork = false;
  let wakeWaiting: (() => void)[] = [];
  let active: { controller: AbortController; isBesideCapture: boolean } | null = null;

  async function whenNoCapture(): Promise<void> {
    // Another capture may have begun since this promise was resolved.
    while (leases.size > 0) await new Promise<void>((wake) => wakeWaiting.push(wake));
  }

  async function workOff() {
    if (isAtWork) return;
    isAtWork = true;
    while (background.size > 0) {
      if (leases.size > 0) {
        const lasts = new Promise<void>((resolve) => setTimeout(resolve, CAPTURE_LASTS_MS).unref());
        await Promise.race([whenNoCapture(), lasts]);
      }
      // Another capture may have begun just now, when there was no work yet that it could interrupt.
      while (leases.size > 0 && !hasRoomBesideCapture()) await whenNoCapture();
      const next = [...background].reduce((first, other) => (other.soundMs < first.soundMs ? other : first));
      active = { controller: new AbortController(), isBesideCapture: leases.size > 0 };
      if (await next.run(active.controller.signal, active.isBesideCapture)) background.delete(next);
      active = null;
    }
    isAtWork = false;
  }

  return {
    /** Reserves the machine for a capture. Returns a function that ends this, which can be called more than once. */
    captureBegins(): () => void {
      const lease = Symbol('live');
      leases.add(lease);
      const goesOn = active?.isBesideCapture && hasRoomBesideCapture();
      const reason = 'Background transcription paused for live recording';
      if (!goesOn) active?.controller.abort(userError('SPEECH_PREEMPTED', reason));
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
    /** Queues work in the background, which runs one at a time. Work that a capture interrupts starts over. */
    runBackground: <Result>(soundMs: number, work: BackgroundWork<Result>): Promise<Result> =>
      new Promise((resolve, reject) => {
        background.add({
          soundMs,
          async run(signal, isBesideCapture) {
            try {
              resolve(await work(signal, isBesideCapture));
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
