import { readJsonRecord, writeStateFile } from './state-file';

/**
 * Remembers in a file what is still to be done, and for which account. The program may end before it is done, or the
 * user may switch accounts.
 */
export function createNotedIds(file: string) {
  const accounts = new Map(Object.entries(readJsonRecord(file) ?? {}));
  const save = () => {
    writeStateFile(file, JSON.stringify(Object.fromEntries(accounts))).catch((error) =>
      console.warn('tavlo: what is still to be done could not be noted', file, error),
    );
  };
  return {
    add(id: string, accountId: string) {
      accounts.set(id, accountId);
      save();
    },
    remove(id: string) {
      if (accounts.delete(id)) save();
    },
    of: (accountId: string) => [...accounts.keys()].filter((id) => accounts.get(id) === accountId),
  };
}
