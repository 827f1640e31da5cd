import { uptime } from 'node:os';

/** After a sleep longer than this, the user has probably left the call long ago. */
const LONG_SLEEP_MS = 15 * 60_000;

/**
 * Detects that the computer has slept for a long time during a capture. A recorder reports several times a second, so a
 * long gap means sleep. The gap is measured by the computer's uptime, which includes sleep. This needs no event from
 * the desktop, and a change of the clock doesn't matter.
 */
export function createSleepWatch(uptimeMs: () => number = () => uptime() * 1000) {
  let heardAt: number | null = null;
  return {
    /** Call this for each report of a recorder. Returns true if it recorded before a long sleep and still records. */
    hasSleptLong(isRecording: boolean): boolean {
      const before = heardAt;
      heardAt = isRecording ? uptimeMs() : null;
      return before !== null && heardAt !== null && heardAt - before > LONG_SLEEP_MS;
    },
  };
}
