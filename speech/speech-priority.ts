import { userError } from '../core/user-error';

export type SpeechPriority = ReturnType<typeof createPriority>;

/** If the work begins beside a capture, it has to run slowly until its end, and leave the speech server alone. */
export type BackgroundWork<Result> = (signal: AbortSignal, isBesideCapture: boolean) => Promise<Result>;

type Background = {
  soundMs: number;
  /** Resolves to whether the work is finished, successfully or not. False if a capture has interrupted it. */
  run: BackgroundWork<boolean>;
};

/**
 * During a capture, work waits this long before it begins, because it then stays slow until its end. That would be a waste
 * if the user cancels the capture, or if its recorder is just closing. If there is no room, it looks again as often.
 */
const LOOK_EVERY_MS = 10_000;

/**
 * Decides when transcripts are made, which is in the background and one at a time:
 *
 * - While nothing is captured, at full speed. When a capture begins, this work is interrupted and starts over, so its
 *   audio must stay on disk until it is finished.
 * - During a capture, slowly, if the machine has room for both. Otherwise, after the capture. Slow work also goes on
 *   during the next capture, as long as there is room.
 *
 * A capture begins when its recorder is opened, before the countdown. The shortest recording goes first, because nobody
 * wants to wait an hour for the text of a minute.
 *
 * Other work that can wait, such as summaries and conversions, awaits `whenNoCapture` before it begins. Later captures
 * don't stop it. `makeRoom` is called whenever a capture begins.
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
    /** Whether transcripts have to wait until no capture is running. */
    transcriptsWait: () => leases.size > 0 && !hasRoomBesideCapture(),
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
