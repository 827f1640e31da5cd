import type { Power } from '../../platform';
import { writeRecorderLog } from './recorder-log';

export type DisplayAwake = ReturnType<typeof createDisplayAwake>;

/** Keeps the display on during a capture, because a sleeping display gives no picture. */
export function createDisplayAwake({
  keepDisplayAwake,
  out = console,
}: Partial<Pick<Power, 'keepDisplayAwake'>> & { out?: Pick<Console, 'log'> }) {
  let held: { id: number; release: () => void } | null = null;
  let lastId = 0;
  return {
    /** Returns the id of the only blocker, or null if the system has none. */
    start(): number | null {
      if (held || !keepDisplayAwake) return held?.id ?? null;
      lastId += 1;
      held = { id: lastId, release: keepDisplayAwake('Recording') };
      writeRecorderLog(out, 'display-awake', { on: true, id: lastId });
      return lastId;
    },
    stop(): number | null {
      if (!held) return null;
      const { id, release } = held;
      held = null;
      try {
        release();
      } catch {
        // The blocker is gone if its service has ended.
      }
      writeRecorderLog(out, 'display-awake', { on: false, id });
      return id;
    },
  };
}
