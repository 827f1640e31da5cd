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
 * How often to look whether work can begin beside a capture. Not at once, because the work then stays slow until its end,
 * and the capture may be cancelled, or be over already: its recorder closes only after its transcription was queued.
 */
const LOOK_EVERY_MS = 10_000;

/**
 * Decides when transcripts are made, which is in the background and one at a time:
 *
 * - While nothing is captured, at full speed.
 * - During a capture, slowly, if the machine has room for both. Otherwise, after the capture.
 *
 * Work that runs at full speed when a capture begins is interrupted and starts over, so its audio must stay on disk until
 * it is finished. Work that runs beside a capture also goes on beside the next one, and after it. The shortest recording
 * goes first, because nobody wants to wait an hour for the text of a minute.
 *
 * Everything else that can wait, such as summaries and conversions, awaits `whenNoCapture`. `makeRoom` is called whenever
 * a capture begins.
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

  /** Looks during a capture, after a moment, whether work can begin beside it. */
  async function canBeginBesideCapture(): Promise<boolean> {
    const hasLasted = await Promise.race([
      whenNoCapture().then(() => false),
      new Promise<true>((resolve) => setTimeout(resolve, LOOK_EVERY_MS, true).unref()),
    ]);
    return hasLasted && hasRoomBesideCapture();
  }

  async function workOff() {
    if (isAtWork) return;
    isAtWork = true;
    while (background.size > 0) {
      // A loop, because the next capture may begin while there is no work yet that it could interrupt.
      while (leases.size > 0) if (await canBeginBesideCapture()) break;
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
    /** Whether work in the background has to wait until no capture is running. */
    isHeldUp: () => leases.size > 0 && !hasRoomBesideCapture(),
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
