import { bridge } from '../bridge';
import { Button } from '../kit';
import { useLocale } from '../locale';
import { AccountCard, type AccountScreenProps } from './account-card';
import { BrowserWait } from './browser-wait';
import { useAccountAction } from './use-account-action';

type SignInScreenProps = AccountScreenProps & {
  /** A capture is still running, and the files of another account have to wait for its end. */
  recording: boolean;
  onBegin: () => void;
};

/**
 * Sends the user to the browser, where they create an account or type their password. Other users who are still signed
 * in on this computer don't need that. They can switch to their recordings here, even without a connection.
 */
export function SignInScreen({ account, onAccountChange, recording, onBegin }: SignInScreenProps) {
  const { t } = useLocale();
  const { run, busy, inBrowser, error, cancel } = useAccountAction(onAccountChange);
  const begin: typeof run = (...way) => {
    onBegin();
    return run(...way);
  };

  const disabled = busy || !account.configured;
  const waiting = (
    <>
      {recording && <p role="status">{t('signInAfterRecording')}</p>}
      {inBrowser && <BrowserWait onCancel={cancel} />}
    </>
  );
  return (
    <AccountCard title={t('signInWelcome')} wink waiting={waiting} error={error || account.error}>
      {!account.configured && <p className="quiet">{t('signInConfigure')}</p>}
      <div className="row">
        <Button disabled={disabled} onClick={() => begin(() => bridge().accountSignInBrowser(), 'in browser')}>
          {t('signIn')}
        </Button>
        <Button
          variant="ghost"
          disabled={disabled}
          onClick={() => begin(() => bridge().accountSignUpBrowser(), 'in browser')}
        >
          {t('createAccount')}
        </Button>
      </div>
      {account.accounts && account.accounts.length > 0 && (
        <div className="signin-choices">
          {account.accounts.map(({ userId, email, displayName }) => (
            <Button
              key={userId}
              variant="ghost"
              disabled={disabled}
              onClick={() => begin(() => bridge().accountSwitch(userId))}
            >
              <span className="own-direction">{email || displayName}</span>
            </Button>
          ))}
        </div>
      )}
    </AccountCard>
  );
}
