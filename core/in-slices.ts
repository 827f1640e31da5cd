import { setImmediate as nextTurn } from 'node:timers/promises';

/** How long a long piece of work may keep everything else waiting: a capture may be running. */
const SLICE_MS = 3;

/** Works through a long list and lets everything else have its turn in between. */
export async function inSlices<Item>(items: Iterable<Item>, work: (item: Item) => unknown): Promise<void> {
  let sliceEnd = performance.now() + SLICE_MS;
  for (const item of items) {
    const pending = work(item);
    if (pending instanceof Promise) await pending;
    if (performance.now() < sliceEnd) continue;
    await nextTurn();
    sliceEnd = performance.now() + SLICE_MS;
  }
}
