import { setImmediate as nextTurn } from 'node:timers/promises';

/** How long the work may block the process at a time. A capture may be running. */
const SLICE_MS = 3;

/** Goes through a long list in short steps, so that everything else can run in between. */
export async function forEachInSlices<Item>(items: Iterable<Item>, work: (item: Item) => unknown): Promise<void> {
  let sliceEnd = performance.now() + SLICE_MS;
  for (const item of items) {
    const pending = work(item);
    if (pending instanceof Promise) await pending;
    if (performance.now() < sliceEnd) continue;
    await nextTurn();
    sliceEnd = performance.now() + SLICE_MS;
  }
}
