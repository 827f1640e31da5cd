import { userError } from '../../core/user-error';
import { MODEL_BUSY, type Patience } from './model-runner';

/** Hands out the numbers below `size`, in the order in which callers come. */
export function createSlotPool(size: number) {
  const free = Array.from({ length: size }, (_, slot) => slot);
  const waiting = new Set<(slot: number) => void>();

  return {
    acquire: ({ limitMs = 0, signal }: Patience = {}) =>
      new Promise<number>((resolve, reject) => {
        const slot = free.pop();
        if (slot !== undefined) return resolve(slot);
        const stopWaiting = () => {
          waiting.delete(take);
          clearTimeout(timer);
          signal?.removeEventListener('abort', leave);
        };
        const take = (slot: number) => {
          stopWaiting();
          resolve(slot);
        };
        const giveUp = (reason: Error) => {
          stopWaiting();
          reject(reason);
        };
        const leave = () => giveUp(signal?.reason);
        const timer = limitMs > 0 ? setTimeout(giveUp, limitMs, userError('TIMEOUT', MODEL_BUSY)) : undefined;
        signal?.addEventListener('abort', leave);
        waiting.add(take);
      }),

    /** Gives the number directly to the next caller in the queue, so that nobody can give up in between. */
    release(slot: number) {
      const [next] = waiting;
      if (next) next(slot);
      else free.push(slot);
    },
  };
}
