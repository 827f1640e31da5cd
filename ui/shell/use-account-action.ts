import { useState } from 'react';
import type { AccountView } from '../../account/account-status';
import { bridge } from '../bridge';
import { errorMessageOr, isSignInCancelled } from '../error-text';
import { useLocale } from '../locale';

/** Runs one account action at a time, such as a sign-in. The card shows a failure, unless the user has cancelled. */
export function useAccountAction(onAccountChange: (status: AccountView) => void) {
  const { t } = useLocale();
  const [running, setRunning] = useState<'here' | 'in browser' | null>(null);
  const [error, setError] = useState('');

  const run = async (action: () => Promise<AccountView>, where: 'here' | 'in browser' = 'here') => {
    if (running) return;
    setRunning(where);
    setError('');
    try {
      onAccountChange(await action());
    } catch (failure) {
      setError(isSignInCancelled(failure) ? '' : errorMessageOr(failure, t('accountActionFailed')));
    } finally {
      setRunning(null);
    }
  };
  /** Cancels a sign-in that waits for the browser. */
  const cancel = () =>
    bridge()
      .accountCancelBrowserAuth()
      .catch(() => setRunning(null));
  return { run, busy: running !== null, inBrowser: running === 'in browser', error, cancel };
}
