import { setImmediate as nextTurn } from 'node:timers/promises';

/** Whether all of these are over already, so that nobody would have to wait for them. */
export const areAllSettled = (waits: (() => Promise<unknown>)[]): Promise<boolean> =>
  Promise.race([Promise.all(waits.map((wait) => wait())).then(() => true), nextTurn(false)]);
