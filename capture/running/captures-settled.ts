/** How often to look whether the recorder has closed. A missed message would keep the next user waiting for ever. */
const LOOK_EVERY_MS = 250;

export type CapturesSettled = ReturnType<typeof createCapturesSettled>;

/** Knows whether a recorder is open or a capture is still being stored or thrown away. */
export function createCapturesSettled({ recorderIsUp }: { recorderIsUp: () => boolean }) {
  let storing = 0;
  let look = () => {};
  let settled: Promise<void> | null = null;
  /** The folders of captures that could not come into the library the last time. */
  const waiting = new Set<string>();

  async function untilSettled() {
    while (storing > 0 || recorderIsUp()) {
      await new Promise<void>((resolve) => {
        const timer = setTimeout(resolve, LOOK_EVERY_MS);
        look = () => {
          clearTimeout(timer);
          resolve();
        };
      });
    }
  }

  /** Does work that must end under the account under which it began. */
  async function whileStoring<Result>(work: () => Promise<Result>): Promise<Result> {
    storing += 1;
    try {
      return await work();
    } finally {
      storing -= 1;
      look();
    }
  }

  return {
    storing: whileStoring,

    /** The same for what a capture has left in its folder. It may find no room now; then it waits there. */
    async recovering(dir: string, failure: string, work: () => Promise<unknown>): Promise<void> {
      try {
        await whileStoring(work);
        waiting.delete(dir);
      } catch (error) {
        console.warn(failure, dir, error);
        waiting.add(dir);
      }
    },
    waiting,

    /** Settles when nothing of a capture is left to be done for the account that made it. */
    whenCapturesSettled(): Promise<void> {
      settled ??= untilSettled().finally(() => {
        settled = null;
      });
      return settled;
    },
  };
}
