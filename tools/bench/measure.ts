/** One line of the table. `reference` is the simplest way to do the same thing, measured in the same run. */
export type Figure = {
  name: string;
  ours: number;
  reference?: number;
  unit: 'ms' | '%' | 'MB' | 'tokens/s';
  /** The target for this figure, if there is one. */
  aim?: string;
};

/** `brief` gives rough figures quickly, from little data and few rounds; `hour` records for an hour. */
export type Extent = { brief: boolean; hour: boolean };

export type Group = (extent: Extent) => Promise<Figure[]>;

export function median(values: number[]): number {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length >> 1;
  return sorted.length % 2 ? (sorted[middle] ?? 0) : ((sorted[middle - 1] ?? 0) + (sorted[middle] ?? 0)) / 2;
}

/** Returns how long the work takes, in milliseconds. */
export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/**
 * Measures both by turns and returns their medians, so that a busy moment of the computer affects both. The first round
 * doesn't count, because nothing is cached yet.
 */
export async function measureAlternately(
  rounds: number,
  ours: () => Promise<number>,
  reference: () => Promise<number>,
) {
  const measured = { ours: [] as number[], reference: [] as number[] };
  for (let round = 0; round <= rounds; round += 1) {
    const values = { ours: await ours(), reference: await reference() };
    if (round === 0) continue;
    measured.ours.push(values.ours);
    measured.reference.push(values.reference);
  }
  return { ours: median(measured.ours), reference: median(measured.reference) };
}

/** Returns the longest time for which the work blocked the event loop. */
export async function longestBlockMs(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  let isOver = false;
  const look = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    if (!isOver) setImmediate(look);
  };
  setImmediate(look);
  await work();
  isOver = true;
  return longest;
}
