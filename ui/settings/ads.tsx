import { useLocale } from '../locale';
import { SettingsCard, type SettingsCardProps, Toggle } from './card';

/** The user's consent to personalised ads. */
export function PersonalisedAdsCard({ settings, change }: SettingsCardProps) {
  const { t } = useLocale();
  const allowed = settings.velmoPersonalisedAds === true;
  return (
    <SettingsCard
      id="tavlo-velmo-ads-settings"
      title={t('velmoPersonalisedAdsTitle')}
      help={t('velmoPersonalisedAdsHelp')}
      control={
        <Toggle
          bare
          label={t('velmoPersonalisedAdsToggle')}
          on={allowed}
          onClick={() => change({ velmoPersonalisedAds: !allowed })}
        />
      }
    />
  );
}
