import { writeFileSync } from 'node:fs';

/** When the memory is full the system ends the process that this was called in, and not the one that records. */
export function endFirstWhenMemoryIsFull(): void {
  try {
    writeFileSync('/proc/self/oom_score_adj', '1000');
  } catch {
    // Other systems choose by themselves.
  }
}
