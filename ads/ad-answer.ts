import type { PublicAd } from './ad-slots';

/** An ad from the service, with the fields that only the main process may use. */
export type VelmoAd = {
  id: string;
  clickUrl: string;
  headline: string;
  body: string;
  ctaLabel: string;
  creativeUrl: string;
  creativeAlt: string;
  clickBeaconUrl: string;
  clickToken: string;
  disclosure: string;
  extraDisclosure: string;
  impressionUrl: string;
  impressionToken: string;
  partnerId: string;
  /** In lower case. */
  partner: string;
  slot: string;
  websiteOnly: boolean;
  partnerStatus: string;
  suppressed: boolean;
  archived: boolean;
};

/** The offers of this partner may only be shown on the web site. */
const MARKETPLACE = 'amazon';
const NOT_SHOWN = ['suppressed', 'archived'];

type Fields = Record<string, unknown>;

const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export function isWebAddress(text: string): boolean {
  return URL.canParse(text) && ['http:', 'https:'].includes(new URL(text).protocol);
}

/** Reads an ad from an answer of the service. Null if the answer contains none, or one that leads nowhere. */
export function parseAd(answer: unknown): VelmoAd | null {
  if (!isRecord(answer)) return null;
  const ad = isRecord(answer.ad) ? answer.ad : answer;
  const first = (...candidates: unknown[]) =>
    candidates.map((text) => (typeof text === 'string' ? text.trim() : '')).find(Boolean) ?? '';

  const partnerId = first(ad.partnerId, answer.partnerId);
  const partner = (first(ad.partnerName, ad.partner) || partnerId).toLowerCase();
  const parsed: VelmoAd = {
    id: first(ad.id),
    clickUrl: first(ad.destinationUrl, answer.clickUrl, ad.clickUrl),
    headline: first(ad.headline),
    body: first(ad.body),
    ctaLabel: first(ad.ctaLabel, ad.cta) || 'Claim offer',
    creativeUrl: first(ad.imageUrl, ad.creativeUrl),
    creativeAlt: first(ad.creativeAlt, ad.label, ad.partnerName),
    clickBeaconUrl: first(answer.clickBeaconUrl),
    clickToken: first(ad.clickToken, answer.clickToken),
    disclosure: first(ad.disclosure),
    extraDisclosure: first(ad.disclosureExtra, ad.extraDisclosure),
    impressionUrl: first(answer.impressionUrl, ad.impressionUrl),
    impressionToken: first(answer.impressionToken, ad.impressionToken),
    partnerId,
    partner,
    slot: first(ad.slot),
    websiteOnly: ad.websiteOnly === true || partner.includes(MARKETPLACE),
    partnerStatus: first(ad.partnerStatus, ad.status).toLowerCase(),
    suppressed: ad.suppressed === true,
    archived: ad.archived === true,
  };
  return parsed.id && isWebAddress(parsed.clickUrl) ? parsed : null;
}

/** Whether an ad must never be shown, even if the service sends it. */
export const partnerBlocked = (ad: VelmoAd) =>
  ad.websiteOnly ||
  ad.partner.includes(MARKETPLACE) ||
  ad.suppressed ||
  ad.archived ||
  NOT_SHOWN.includes(ad.partnerStatus);

type Chosen = { personalisationAllowed?: boolean; adCategoryLabel?: string | null };

export const publicAd = (ad: VelmoAd, { personalisationAllowed, adCategoryLabel = null }: Chosen): PublicAd => ({
  id: ad.id,
  headline: ad.headline,
  body: ad.body,
  ctaLabel: ad.ctaLabel,
  creativeUrl: ad.creativeUrl,
  creativeAlt: ad.creativeAlt,
  disclosure: ad.disclosure,
  extraDisclosure: ad.extraDisclosure,
  partner: ad.partner,
  slot: ad.slot,
  websiteOnly: ad.websiteOnly,
  personalised: personalisationAllowed === true,
  adCategoryLabel,
});
