import { userError } from '../../core/user-error';
import { MODEL_BUSY } from './model-runner';

/** Hands out the numbers below `size`, in the order in which callers come. */
export function createSlotPool(size: number) {
  const free = Array.from({ length: size }, (_, slot) => slot);
  const waiting = new Set<(slot: number) => void>();

  return {
    /** A limit of 0 is none. */
    acquire: (limitMs = 0) =>
      new Promise<number>((resolve, reject) => {
        const slot = free.pop();
        if (slot !== undefined) return resolve(slot);
        const giveUp = () => {
          waiting.delete(take);
          reject(userError('TIMEOUT', MODEL_BUSY));
        };
        const timer = limitMs > 0 ? setTimeout(giveUp, limitMs) : undefined;
        const take = (slot: number) => {
          clearTimeout(timer);
          resolve(slot);
        };
        waiting.add(take);
      }),

    /** The next in the queue has it at once, so that nobody can give up in between. */
    release(slot: number) {
      const [next] = waiting;
      if (!next) return void free.push(slot);
      waiting.delete(next);
      next(slot);
    },
  };
}
