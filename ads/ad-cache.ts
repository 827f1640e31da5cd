import { join } from 'node:path';
import { readJsonRecord, writeStateFileSync } from '../core/state-file';
import { partnerBlocked, type VelmoAd } from './ad-answer';
import type { AdSlotName, Standing } from './ad-slots';

const CACHE_FILE = 'velmo-ad-cache.json';

/** An ad that was fetched before, with the user's age status and number of captures at that time. */
type CachedAd = { ad: VelmoAd; eligibility: Standing | null };

/** Keeps the last ad of each place, so that one can be shown at once. */
export function createAdCache(folder: string) {
  const file = join(folder, CACHE_FILE);
  const readSlots = () => (readJsonRecord(file)?.slots ?? {}) as Partial<Record<AdSlotName, Partial<CachedAd>>>;
  const write = (slots: object) => writeStateFileSync(file, `${JSON.stringify({ version: 1, slots })}\n`);

  return {
    readCachedAd(slot: AdSlotName): CachedAd | null {
      const { ad, eligibility = null } = readSlots()[slot] ?? {};
      return ad?.creativeUrl?.startsWith('data:image/') && !partnerBlocked(ad) ? { ad, eligibility } : null;
    },
    /** Stores the ad of a place. Without an ad, or with one that may not be shown, the place is emptied. */
    writeCachedAd(slot: AdSlotName, ad: VelmoAd | null, eligibility: Standing | null = null) {
      const { [slot]: _, ...others } = readSlots();
      write(ad && !partnerBlocked(ad) ? { ...others, [slot]: { ad, eligibility } } : others);
    },
    empty: () => write({}),
  };
}
