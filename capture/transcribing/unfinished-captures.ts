import { readJsonRecord, writeStateFile } from '../../core/state-file';

/** Which captures are still to be written down, and for which account: the program may end before that. */
export function createUnfinishedCaptures(file: string) {
  const accounts = new Map(Object.entries(readJsonRecord(file) ?? {}));
  const save = () => {
    writeStateFile(file, JSON.stringify(Object.fromEntries(accounts))).catch((error) =>
      console.warn('tavlo: which captures are still to be transcribed could not be noted', error),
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
