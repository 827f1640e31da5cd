import { writeFileSync } from 'node:fs';

/** Makes the system end this process first when the memory is full, rather than the one that records. */
export function endFirstWhenMemoryIsFull(): void {
  try {
    writeFileSync('/proc/self/oom_score_adj', '1000');
  } catch {
    // Other systems decide by themselves.
  }
}
