import type { AgeStatus } from '../account/account-status';
import { request, subscription } from '../core/operation';
import type { AdSlotName, PublicAd } from './ad-slots';

export const adsOperations = {
  velmoAd: request<
    [slot: AdSlotName, completedCaptures: number, ageStatus: AgeStatus, recording: boolean],
    PublicAd | null
  >('velmo-ad'),
  /** Returns the address that was opened. */
  velmoClick: request<[id: string, slot: AdSlotName], string>('velmo-click'),
  velmoImpression: request<[id: string, slot: AdSlotName], void>('velmo-impression'),
  velmoAdUpdated: subscription<
    [ad: PublicAd | null, slot: AdSlotName],
    [news: { ad: PublicAd | null; slot: AdSlotName }]
  >('velmo-ad-updated', (ad, slot) => [{ ad, slot }]),
};
