import type { Power } from '../../platform';
import { writeRecorderLog } from './recorder-log';

export type DisplayAwake = ReturnType<typeof createDisplayAwake>;

/** Keeps the display on while something is captured: a display that sleeps gives no picture. */
export function createDisplayAwake({
  keepDisplayAwake,
  out = console,
}: Partial<Pick<Power, 'keepDisplayAwake'>> & { out?: Pick<Console, 'log'> }) {
  let held: { id: number; release: () => void } | null = null;
  let lastId = 0;
  return {
    /** The id of the one blocker; null where the system has none. */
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
        // It is gone with its service.
      }
      writeRecorderLog(out, 'display-awake', { on: false, id });
      return id;
    },
  };
}
