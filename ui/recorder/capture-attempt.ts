import { withTimeout } from '../../core/time-limit';
import type { CaptureHost } from './capture';
import { createCaptureResources } from './media-tracks';
import { createStartSteps } from './start-steps';

/**
 * How long saving waits for pending writes. A slow computer takes seconds for a screenshot, but one that never finishes
 * must not keep the recording from being saved.
 */
const WRITES_LIMIT_MS = 10_000;

const NOTE_JPEG_QUALITY = 0.82;

/** Thrown inside a start when the capture has been stopped meanwhile. Callers never see it. */
const STOPPED = Symbol('stopped');

export type CaptureAttempt = ReturnType<typeof createCaptureAttempt>;

/**
 * One attempt at a recording. It keeps track of the opened devices, to release them at the end, and of the session in
 * the main process.
 */
export function createCaptureAttempt({ murri, clock, log }: Pick<CaptureHost, 'murri' | 'clock' | 'log'>) {
  const holdings = createCaptureResources();
  const writes = new Set<Promise<unknown>>();
  let isStopping = false;
  /** While this is false there is nothing to save, so a stop discards the session. */
  let hasBegun = false;
  let sessionId = '';

  function goOn() {
    if (isStopping) throw STOPPED;
  }

  const cancelSession = (id: string) => murri.cancelRecording(id, { keepWindows: true }).catch(() => {});

  async function cancel() {
    const id = sessionId;
    sessionId = '';
    if (id) await cancelSession(id);
  }

  async function quietWhenStopped(work: () => Promise<void>) {
    try {
      await work();
    } catch (error) {
      holdings.release();
      await cancel();
      if (!isStopping) throw error;
    }
  }

  function wait(work: Promise<unknown>) {
    const write = work.catch(() => {});
    writes.add(write);
    void write.then(() => writes.delete(write));
  }

  /**
   * Runs work that belongs to the recording, such as a screenshot. Saving waits for it, even if the user stops right
   * away.
   */
  async function whileRunning<Result>(work: (sessionId: string) => Promise<Result>): Promise<Result | undefined> {
    if (!hasBegun || isStopping) return undefined;
    const asked = work(sessionId);
    wait(asked);
    return asked;
  }

  return {
    holdings,
    isStopping: () => isStopping,
    stop() {
      isStopping = true;
    },
    /** Throws if the capture has been stopped. Call it after each `await` of a start. */
    goOn,
    /**
     * The two steps of a start. Both reject with a message for the user, but resolve if the capture was stopped
     * meanwhile.
     */
    steps(openAll: () => Promise<void>, begin: () => Promise<void>) {
      let preparing: Promise<void> | undefined;
      const prepare = () => {
        preparing ??= quietWhenStopped(openAll);
        return preparing;
      };
      return {
        /** Opens everything that the capture needs, once. */
        prepare,
        async start() {
          await prepare();
          await quietWhenStopped(begin);
        },
      };
    },

    /** Waits until the main process has opened the session that receives the recording. */
    async openSession(name: string, opening: Promise<{ id: string }>) {
      try {
        const { id } = await createStartSteps(log).local(name, opening);
        goOn();
        sessionId = id;
      } catch (error) {
        // Cancels the session, because nothing will use it. It may be open already, or only open later.
        void opening.then(
          ({ id }) => cancelSession(id),
          () => {},
        );
        throw error;
      }
    },
    hasSession: () => sessionId !== '',
    markBegun() {
      hasBegun = true;
    },
    hasBegun: () => hasBegun,
    /** Empty until the capture has begun. */
    sessionId: () => (hasBegun ? sessionId : ''),

    send(piece: Uint8Array) {
      wait(murri.appendChunk(sessionId, piece));
    },
    whileRunning,
    /**
     * Adds a picture of this moment to the notes. With `orScreen`, the main process takes a screenshot if there is no
     * picture.
     */
    noteSnapshot: (
      picture: (quality: number) => Promise<Uint8Array | null> | null | undefined,
      { orScreen = false } = {},
    ) =>
      whileRunning(async (id) => {
        const elapsedMs = clock.liveMs();
        const jpeg = (await picture(NOTE_JPEG_QUALITY)) ?? undefined;
        if (jpeg || orScreen) await murri.appendNoteSnapshot({ id, elapsedMs, jpeg });
      }),
    /** Waits until everything that belongs to the recording has arrived in the main process. */
    async drain() {
      if (writes.size > 0) await withTimeout(Promise.all(writes), WRITES_LIMIT_MS);
    },
    cancel,
  };
}
