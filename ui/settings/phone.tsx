import { useEffect } from 'react';
import { bridge } from '../bridge';
import { useLocale } from '../locale';
import { useAnswer } from '../use-answer';
import { SettingsCard, type SettingsCardProps, Toggle } from './card';

/** Lets the phone send its recordings over the local network. */
export function PhoneSyncCard({ settings, change }: SettingsCardProps) {
  const { t } = useLocale();
  const isOn = settings.receiveFromPhone === true;
  // The switch starts and stops the receiver, so its status is requested again.
  const [status, setStatus] = useAnswer(null, () => bridge().phoneSyncStatus(), [isOn]);
  useEffect(() => bridge().onPhoneSyncStatus(setStatus), [setStatus]);
  return (
    <SettingsCard
      title={t('receiveFromPhone')}
      help={t('receiveFromPhoneHelp')}
      control={
        <Toggle bare label={t('receiveFromPhone')} on={isOn} onClick={() => change({ receiveFromPhone: !isOn })} />
      }
    >
      {status?.on && status.code && (
        <div className="stack">
          <span className="quiet">{t('pairCode')}</span>
          <span className="digits">{status.code}</span>
        </div>
      )}
    </SettingsCard>
  );
}
