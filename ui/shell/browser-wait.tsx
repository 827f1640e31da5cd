import { useEffect, useState } from 'react';
import { bridge } from '../bridge';
import { Button, showSnack } from '../kit';
import { useLocale } from '../locale';

/** Shown while the user signs in through their browser. They may take any time for that, or give up here. */
export function BrowserWait({ onCancel }: { onCancel: () => void }) {
  const { t } = useLocale();
  const [address, setAddress] = useState('');
  useEffect(() => bridge().onAccountStatus(({ signInAddress }) => signInAddress && setAddress(signInAddress)), []);
  const copy = () =>
    bridge()
      .copyText(address)
      .then(
        () => showSnack(t('referralCopied')),
        () => {},
      );

  return (
    <>
      {address && (
        <>
          <p role="alert">{t('noBrowserOpened')}</p>
          <code>{address}</code>
          <Button variant="ghost" onClick={copy}>
            {t('copyLink')}
          </Button>
        </>
      )}
      <p className="status-line" role="status">
        <span className="spinner" />
        {t('waitingAuth')}
      </p>
      <Button variant="ghost" onClick={onCancel}>
        {t('cancel')}
      </Button>
    </>
  );
}
