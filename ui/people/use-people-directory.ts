import type { AccountStatus } from '../../account/account-status';
import { useAnswer } from '../use-answer';
import { loadPeopleDirectory } from './people-directory';

/** Returns what is known of the named people. It isn't requested again with each account status, every few seconds. */
export function usePeopleDirectory(names: readonly string[], account: AccountStatus | null) {
  const wanted = JSON.stringify([account?.userId, account?.avatar, names]);
  const [directory] = useAnswer([], () => loadPeopleDirectory(names, account), [wanted]);
  return directory;
}
