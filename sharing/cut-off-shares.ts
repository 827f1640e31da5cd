import { randomUUID } from 'node:crypto';
import { createNotedIds } from '../core/noted-ids';

type Outside = {
  /** The file that lists what is being sent, with the account of each. */
  file: string;
  accountId: () => string;
  /** Shows a notification. */
  notify: (body: string) => unknown;
};

/**
 * Tells users that a recording may not have arrived, because Tavlo ended while it was sending it to a chat. If the
 * computer is shut down, nothing asks them first, and they would think that the others have it.
 */
export function createCutOffShares({ file, accountId, notify }: Outside) {
  const underWay = createNotedIds(file);
  const ofThisRun = new Set<string>();
  return {
    /** `chat` is the name of the app. */
    async during<Result>(chat: string, sharing: Promise<Result>): Promise<Result> {
      const id = `${chat} ${randomUUID()}`;
      ofThisRun.add(id);
      underWay.add(id, accountId());
      return sharing.finally(() => underWay.remove(id));
    },

    /** Call this when the library of an account has been opened. */
    tell() {
      const cutOff = underWay.of(accountId()).filter((id) => !ofThisRun.has(id));
      for (const id of cutOff) underWay.remove(id);
      for (const chat of new Set(cutOff.map((id) => id.split(' ')[0]))) {
        notify(`Tavlo ended while it was sending a recording. Check in ${chat} whether it has arrived.`);
      }
    },
  };
}
