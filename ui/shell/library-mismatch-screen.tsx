import { bridge } from '../bridge';
import { Button } from '../kit';
import { useLocale } from '../locale';
import { AccountCard, type AccountScreenProps } from './account-card';
import { BrowserWait } from './browser-wait';
import { useAccountAction } from './use-account-action';

/** Shown if the encrypted recordings on this computer belong to another user. */
export function LibraryMismatchScreen({ account, onAccountChange }: AccountScreenProps) {
  const { t } = useLocale();
  const { run, busy, inBrowser, error, cancel } = useAccountAction(onAccountChange);
  const owner = account.accounts?.find(({ userId }) => userId === account.libraryMismatch?.ownerId);
  const openOwner = () =>
    owner ? run(() => bridge().accountSwitch(owner.userId)) : run(() => bridge().accountSignInBrowser(), 'in browser');

  return (
    <AccountCard
      title={t('libraryMismatchTitle')}
      waiting={inBrowser && <BrowserWait onCancel={cancel} />}
      error={error || account.error}
    >
      <p className="quiet">{t('libraryMismatchBody')}</p>
      <div className="signin-choices">
        <Button disabled={busy} onClick={() => run(() => bridge().accountUseOwnLibrary())}>
          {t('libraryMismatchContinue')}
        </Button>
        <Button variant="ghost" disabled={busy} onClick={openOwner}>
          {t(owner ? 'switchAccount' : 'addAccount')}
        </Button>
        <Button variant="ghost" disabled={busy} onClick={() => run(() => bridge().accountSignOut())}>
          {t('signOut')}
        </Button>
      </div>
    </AccountCard>
  );
}
