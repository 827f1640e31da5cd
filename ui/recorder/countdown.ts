export const COUNT_FROM = 3;
/** Passed as `from` to start without a countdown. */
export const NO_COUNTDOWN = -1;
const COUNT_EVERY_MS = 1000;

type Countdown = {
  from?: number;
  show: (count: number) => void;
  /**
   * Resolves when recording can begin. "Go" is shown only after that, so that nothing after it is missing from the
   * recording.
   */
  prepared: Promise<unknown>;
  isOver: () => boolean;
};

/** Counts down to 0, which is shown as "Go". */
export async function countDown({ from = COUNT_FROM, show, prepared, isOver }: Countdown): Promise<void> {
  for (let count = from; count >= 0 && !isOver(); count -= 1) {
    show(count);
    await new Promise((resolve) => setTimeout(resolve, COUNT_EVERY_MS));
    if (count === 1) await prepared;
  }
}
