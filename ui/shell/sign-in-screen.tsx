import { useState } from 'react';
import type { AccountView } from '../../account/account-status';
import { bridge } from '../bridge';
import { errorMessageOr, isSignInCancelled } from '../error-text';
import { Button } from '../kit';
import { useLocale } from '../locale';
import { AccountCard, type AccountScreenProps } from './account-card';

/** Hands the user to the browser, where accounts are made and passwords typed. */
export function SignInScreen({ account, onAccountChange }: AccountScreenProps) {
  const { t } = useLocale();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');

  const start = async (signIn: () => Promise<AccountView>) => {
    if (busy) return;
    setBusy(true);
    setError('');
    try {
      onAccountChange(await signIn());
    } catch (failure) {
      setError(isSignInCancelled(failure) ? '' : errorMessageOr(failure, t('accountActionFailed')));
    } finally {
      setBusy(false);
    }
  };
  const cancel = () =>
    bridge()
      .accountCancelBrowserAuth()
      .catch(() => setBusy(false));

  const disabled = busy || !account.configured;
  const waiting = busy && (
    <>
      <p className="status-line" role="status">
        <span className="spinner" />
        {t('waitingAuth')}
      </p>
      <Button variant="ghost" onClick={cancel}>
        {t('cancel')}
      </Button>
    </>
  );
  return (
    <AccountCard title={t('signInWelcome')} wink waiting={waiting} error={error || account.error}>
      {!account.configured && <p className="quiet">{t('signInConfigure')}</p>}
      <div className="row">
        <Button disabled={disabled} onClick={() => start(() => bridge().accountSignInBrowser())}>
          {t('signIn')}
        </Button>
        <Button variant="ghost" disabled={disabled} onClick={() => start(() => bridge().accountSignUpBrowser())}>
          {t('createAccount')}
        </Button>
      </div>
    </AccountCard>
  );
}
