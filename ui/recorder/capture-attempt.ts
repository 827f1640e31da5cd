import { withTimeout } from '../../core/time-limit';
import type { CaptureHost } from './capture';
import { createHoldings } from './media-tracks';
import { createStartSteps } from './start-steps';

/** A slow computer takes seconds for a picture. One that hangs must not keep the recording from the library. */
const WRITES_LIMIT_MS = 10_000;

const NOTE_JPEG_QUALITY = 0.82;

/** Thrown inside the start when somebody has stopped the capture meanwhile; nobody outside hears of it. */
const STOPPED = Symbol('stopped');

export type CaptureAttempt = ReturnType<typeof createCaptureAttempt>;

/** One attempt at a recording: the devices that it lets go of at its end, and its session in the main process. */
export function createCaptureAttempt({ murri, clock, log }: Pick<CaptureHost, 'murri' | 'clock' | 'log'>) {
  const holdings = createHoldings();
  const writes = new Set<Promise<unknown>>();
  let isStopping = false;
  /** Until then there is nothing to be saved: a stop drops the session. */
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

  /** What is asked for while the capture runs is in the recording, however soon it is stopped. */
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
    /** To call after each wait of the start. */
    goOn,
    /** The two steps of a start. Both fail with a sentence for the user, and end quietly after a stop. */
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

    /** Waits for the session that is to take the media. */
    async openSession(name: string, opening: Promise<{ id: string }>) {
      try {
        const { id } = await createStartSteps(log).local(name, opening);
        goOn();
        sessionId = id;
      } catch (error) {
        // The session is open, or opens after all, and nobody would use it.
        void opening.then(
          ({ id }) => cancelSession(id),
          () => {},
        );
        throw error;
      }
    },
    hasSession: () => sessionId !== '',
    begin() {
      hasBegun = true;
    },
    hasBegun: () => hasBegun,
    /** Empty until the capture has begun. */
    sessionId: () => (hasBegun ? sessionId : ''),

    send(piece: Uint8Array) {
      wait(murri.appendChunk(sessionId, piece));
    },
    whileRunning,
    /** Puts a picture of this moment into the notes. Where there is none, it can be taken from the screen. */
    noteSnapshot: (
      picture: (quality: number) => Promise<Uint8Array | null> | null | undefined,
      { orScreen = false } = {},
    ) =>
      whileRunning(async (id) => {
        const elapsedMs = clock.liveMs();
        const jpeg = (await picture(NOTE_JPEG_QUALITY)) ?? undefined;
        if (jpeg || orScreen) await murri.appendNoteSnapshot({ id, elapsedMs, jpeg });
      }),
    /** Waits for all that must have arrived before the capture is saved. */
    async drain() {
      if (writes.size > 0) await withTimeout(Promise.all(writes), WRITES_LIMIT_MS);
    },
    cancel,
  };
}
