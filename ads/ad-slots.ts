import type { AgeStatus } from '../account/account-status';

/** Where ads can be shown, and who may see them. Used by the main process and the windows. */

export const SLOTS = {
  desktop_library: { placement: 'library', surface: 'desktop', width: 640, height: 360 },
  desktop_after_recording: { placement: 'after_recording', surface: 'desktop', width: 960, height: 540 },
  meeting_between: { placement: 'meetings', surface: 'desktop', width: 920, height: 120 },
} as const;

export type AdSlotName = keyof typeof SLOTS;

/** An ad as windows get it. The fields for reporting a click or a view stay in the main process. */
export type PublicAd = {
  id: string;
  headline: string;
  body: string;
  ctaLabel: string;
  /** The picture itself, as a data address: a window fetches nothing from the ad service. */
  creativeUrl: string;
  creativeAlt: string;
  disclosure: string;
  extraDisclosure: string;
  partner: string;
  slot: string;
  websiteOnly: boolean;
  personalised: boolean;
  adCategoryLabel: string | null;
};

export type Standing = { completedCaptures: number; ageStatus: AgeStatus };

const CAPTURES_BEFORE_ADS = 2;

/** Only adults who have already made some captures see ads. */
export function maySeeAds({ completedCaptures, ageStatus }: Standing) {
  const count = Number.isFinite(completedCaptures) ? Math.trunc(completedCaptures) : 0;
  return ageStatus === 'adult' && count >= CAPTURES_BEFORE_ADS;
}
