import { isInUse } from './staging-folder';

/**
 * How often to check whether the recorder has closed. If this relied on a message and missed it, the next user would
 * wait forever.
 */
const LOOK_EVERY_MS = 250;

export type CapturesSettled = ReturnType<typeof createCapturesSettled>;

/** Tracks whether a recorder is open, or a capture is still being stored or deleted. */
export function createCapturesSettled({ recorderIsUp }: { recorderIsUp: () => boolean }) {
  let storing = 0;
  let look = () => {};
  let settled: Promise<void> | null = null;
  /** The folders of captures that couldn't be saved to the library the last time. */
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

  /** Runs work that must finish before the account changes. */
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

    /**
     * The same for recovering what a capture has left in its folder. If that fails, for example on a full disk, or if
     * another process still uses the folder, it waits for the next attempt.
     */
    async recovering(dir: string, failure: string, work: () => Promise<unknown>): Promise<void> {
      if (isInUse(dir)) return void waiting.add(dir);
      waiting.delete(dir);
      try {
        await whileStoring(work);
      } catch (error) {
        console.warn(failure, dir, error);
        waiting.add(dir);
      }
    },
    waiting,

    /** Resolves when no recorder is open and no capture has to be stored, so that the account can change. */
    whenCapturesSettled(): Promise<void> {
      settled ??= untilSettled().finally(() => {
        settled = null;
      });
      return settled;
    },
  };
}
