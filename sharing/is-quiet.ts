import { setImmediate as nextTurn } from 'node:timers/promises';

/** Whether there is nothing that any of these would still have to wait for. */
export const isQuiet = (waits: (() => Promise<unknown>)[]): Promise<boolean> =>
  Promise.race([Promise.all(waits.map((wait) => wait())).then(() => true), nextTurn(false)]);
