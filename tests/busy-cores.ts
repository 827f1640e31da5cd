import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';

/** If the environment variable `LATE` is set, keeps half of the cores busy while tests run. */
export default function keepCoresBusy() {
  if (!process.env.LATE) return;
  const busy = Array.from({ length: availableParallelism() / 2 }, () => new Worker('for (;;);', { eval: true }));
  return () => Promise.all(busy.map((worker) => worker.terminate()));
}
