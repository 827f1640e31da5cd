import type { MouseEvent } from 'react';
import type { AdSlotName, PublicAd } from '../../ads/ad-slots';
import { bridge } from '../bridge';
import { Button } from '../kit';
import { siteOrDefault } from '../links';
import { useLocale } from '../locale';

const ignored = () => {};

export function openAd(ad: PublicAd, slot: AdSlotName) {
  bridge().velmoClick(ad.id, slot).catch(ignored);
}

/** Tells the main process that the ad was seen, which reports each ad to the service only once. */
export function reportSeen(ad: PublicAd, slot: AdSlotName) {
  bridge().velmoImpression(ad.id, slot).catch(ignored);
}

type AdCreativeProps = {
  /** Null until an ad is loaded. The frame keeps its space meanwhile. */
  ad: PublicAd | null;
  slot: AdSlotName;
  /** Called when the picture fails to load. */
  onBroken: () => void;
};

/** The picture of an ad, which opens the advertiser's page on a click, with the texts that mark it as an ad. */
export function AdCreative({ ad, slot, onBroken }: AdCreativeProps) {
  const { t } = useLocale();
  if (!ad) return <div className="ad-frame" />;
  return (
    <div className="ad-frame">
      <button type="button" onClick={() => openAd(ad, slot)}>
        <img src={ad.creativeUrl} alt={ad.creativeAlt || ad.headline || t('advertisement')} onError={onBroken} />
      </button>
      <span className="ad-disclosure">{[t('ad'), ad.disclosure, ad.extraDisclosure].filter(Boolean).join(' ')}</span>
    </div>
  );
}

export function WhyThisAd() {
  const { t } = useLocale();
  const open = async (event: MouseEvent) => {
    // A click on the bar around the link opens the ad.
    event.stopPropagation();
    const { siteUrl = '' } = await bridge()
      .getSettings()
      .catch(() => ({ siteUrl: '' }));
    await bridge().openLink(`${siteOrDefault(siteUrl)}/terms/personalised-ads`);
  };
  return (
    <Button variant="link" onClick={open}>
      {t('velmoWhyAdLink')}
    </Button>
  );
}
