/** The state of a recording clock at one moment. */
export type ClockSnapshot = {
  /** Recorded time, without the pauses. */
  liveMs: number;
  pausedMs: number;
  durationMs: number;
  /** False once the system's clock was set back during the capture. */
  monotonic: boolean;
  /** When the stop was asked for, in milliseconds since 1970. */
  stopAt: number | null;
};

/**
 * Returns milliseconds since 1970, without the time during which the computer slept, because nothing was recorded then.
 */
export const timeAwake = () => performance.timeOrigin + performance.now();

export type RecordingClock = ReturnType<typeof createRecordingClock>;

/** If the system's clock jumps by less than this, it has only been corrected. */
const JITTER_MS = 1;

/**
 * Measures the length of a capture without its pauses. It stops when the user asks for a stop, so that the seconds of
 * saving don't count.
 */
export function createRecordingClock(now: () => number = Date.now) {
  let liveStart: number | null = null;
  let pauseStart: number | null = null;
  let pausedTotal = 0;
  let stopAt: number | null = null;
  let highest = { live: 0, paused: 0 };
  let monotonic = true;

  /** Reads both times together, because this also checks whether the clock ran backwards. */
  function read(at: number) {
    const end = stopAt ?? at;
    const openPause = pauseStart === null ? 0 : Math.max(0, end - pauseStart);
    const paused = Math.max(0, pausedTotal + openPause);
    const live = liveStart === null ? 0 : Math.max(0, end - liveStart - paused);
    if (live < highest.live - JITTER_MS || paused < highest.paused - JITTER_MS) monotonic = false;
    highest = { live: Math.max(highest.live, live), paused: Math.max(highest.paused, paused) };
    return { live: Math.round(live), paused: Math.round(paused) };
  }

  function closePause(at: number) {
    if (pauseStart === null) return;
    pausedTotal += Math.max(0, at - pauseStart);
    pauseStart = null;
  }

  return {
    markLive(at = now()) {
      liveStart = at;
      pauseStart = null;
      pausedTotal = 0;
      stopAt = null;
      highest = { live: 0, paused: 0 };
      monotonic = true;
    },
    pause(at = now()): boolean {
      if (liveStart === null || pauseStart !== null || stopAt !== null) return false;
      pauseStart = at;
      return true;
    },
    resume(at = now()): boolean {
      if (liveStart === null || pauseStart === null || stopAt !== null) return false;
      closePause(at);
      return true;
    },
    freezeStop(at = now()) {
      if (stopAt !== null) return;
      closePause(at);
      stopAt = at;
    },
    isPaused: () => pauseStart !== null,
    isFrozen: () => stopAt !== null,
    liveMs: (at = now()) => read(at).live,
    pausedMs: (at = now()) => read(at).paused,
    snapshot(at = now()): ClockSnapshot {
      const { live, paused } = read(at);
      return { liveMs: live, pausedMs: paused, durationMs: live, monotonic, stopAt };
    },
  };
}
