import { useEffect, useState } from 'react';
import type { AccountStatus } from '../../account/account-status';
import { loadPeopleDirectory, type PeopleDirectoryEntry } from './people-directory';

/** Who the named people are. The account's status comes anew every few seconds, and is no reason to ask again. */
export function usePeopleDirectory(names: readonly string[], account: AccountStatus | null) {
  const [directory, setDirectory] = useState<PeopleDirectoryEntry[]>([]);
  const wanted = JSON.stringify([account?.userId, account?.avatar, names]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only other people are worth another search
  useEffect(() => {
    let isWanted = true;
    loadPeopleDirectory(names, account).then((found) => isWanted && setDirectory(found));
    return () => {
      isWanted = false;
    };
  }, [wanted]);
  return directory;
}
