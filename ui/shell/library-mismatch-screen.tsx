import { useState } from 'react';
import type { AccountView } from '../../account/account-status';
import { bridge } from '../bridge';
import { errorMessageOr, isSignInCancelled } from '../error-text';
import { Button } from '../kit';
import { useLocale } from '../locale';
import { AccountCard, type AccountScreenProps } from './account-card';

/** The encrypted recordings on this computer are somebody else's. */
export function LibraryMismatchScreen({ account, onAccountChange }: AccountScreenProps) {
  const { t } = useLocale();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const owner = account.accounts?.find(({ userId }) => userId === account.libraryMismatch?.ownerId);

  const run = async (action: () => Promise<AccountView>) => {
    if (busy) return;
    setBusy(true);
    setError('');
    try {
      onAccountChange(await action());
    } catch (failure) {
      setError(isSignInCancelled(failure) ? '' : errorMessageOr(failure, t('accountActionFailed')));
    } finally {
      setBusy(false);
    }
  };
  const openOwner = () => (owner ? bridge().accountSwitch(owner.userId) : bridge().accountSignInBrowser());

  return (
    <AccountCard title={t('libraryMismatchTitle')} error={error || account.error}>
      <p className="quiet">{t('libraryMismatchBody')}</p>
      <div className="signin-choices">
        <Button disabled={busy} onClick={() => run(() => bridge().accountUseOwnLibrary())}>
          {t('libraryMismatchContinue')}
        </Button>
        <Button variant="ghost" disabled={busy} onClick={() => run(openOwner)}>
          {t(owner ? 'switchAccount' : 'addAccount')}
        </Button>
        <Button variant="ghost" disabled={busy} onClick={() => run(() => bridge().accountSignOut())}>
          {t('signOut')}
        </Button>
      </div>
    </AccountCard>
  );
}
