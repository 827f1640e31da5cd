import { cpus, totalmem } from 'node:os';
import type { Point } from '../../platform';

/** Computers at or below these limits do less work during a capture. */
const LOW_SPEC_CORES = 4;
const LOW_SPEC_BYTES = 4.5 * 1024 ** 3;
/** How often the position of a resting pointer is sent. */
const POINTER_IDLE_MS = 100;

export function isLowSpec(cores: number, memoryBytes: number): boolean {
  return (cores || 8) <= LOW_SPEC_CORES || (memoryBytes > 0 && memoryBytes <= LOW_SPEC_BYTES);
}

const isLowSpecMachine = () => isLowSpec(cpus().length, totalmem());

export const pointerPollMs = (lowSpec = isLowSpecMachine()) => (lowSpec ? 33 : 16);

/** How often Tavlo tells speakers apart during a capture. */
export const liveDiarizeIntervalMs = (lowSpec = isLowSpecMachine()) => (lowSpec ? 15_000 : 5_000);

export type PointerState = Point & { down: boolean };

export function shouldEmitPointer(
  previous: (PointerState & { at: number }) | null,
  next: PointerState,
  now: number,
  idleMs = POINTER_IDLE_MS,
): boolean {
  if (!previous || now - previous.at >= idleMs) return true;
  return previous.x !== next.x || previous.y !== next.y || previous.down !== next.down;
}
