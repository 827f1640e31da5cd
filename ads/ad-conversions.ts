import { readJsonRecord, writeStateFileSync } from '../core/state-file';

/** Remembers which offers the user has taken up, because their partners aren't shown again. */

const CLICK_MAX = 200;
const CLICK_TTL_MS = 180 * 24 * 60 * 60 * 1000;

type Click = { clickToken: string; partnerId: string; clickedAt: number };

export type ConversionState = {
  /** Newest first. */
  clicks: Click[];
  convertedPartnerIds: string[];
  /** 0 for never. */
  lastLookupAt: number;
};

const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const uniqueIds = (ids: readonly unknown[]) => [...new Set(ids.map(text).filter(Boolean))];

function readClicks(clicks: unknown, now: number): Click[] {
  const read = (Array.isArray(clicks) ? clicks : [])
    .map((click) => ({
      clickToken: text(click?.clickToken),
      partnerId: text(click?.partnerId),
      clickedAt: Number(click?.clickedAt) || 0,
    }))
    .filter(({ clickToken, partnerId, clickedAt }) => clickToken && partnerId && now - clickedAt <= CLICK_TTL_MS)
    .sort((a, b) => b.clickedAt - a.clickedAt);
  const newest = new Map<string, Click>();
  for (const click of read) if (!newest.has(click.clickToken)) newest.set(click.clickToken, click);
  return [...newest.values()].slice(0, CLICK_MAX);
}

function normaliseConversionState(raw: Record<string, unknown> | null, now: number): ConversionState {
  const { clicks, convertedPartnerIds, lastLookupAt } = raw ?? {};
  return {
    clicks: readClicks(clicks, now),
    convertedPartnerIds: Array.isArray(convertedPartnerIds) ? uniqueIds(convertedPartnerIds) : [],
    lastLookupAt: Number(lastLookupAt) || 0,
  };
}

export type ConversionStore = ReturnType<typeof fileConversionStore>;

export function fileConversionStore(file: string, now = Date.now) {
  const load = () => normaliseConversionState(readJsonRecord(file), now());
  /** If the file can't be written, the change is lost. That only affects which ad is shown. */
  function save(change: (state: ConversionState) => Partial<ConversionState>) {
    const state = load();
    const next = normaliseConversionState({ ...state, ...change(state) }, now());
    try {
      writeStateFileSync(file, JSON.stringify(next));
    } catch (error) {
      console.warn('tavlo: ads', error);
    }
  }
  return {
    load,
    recordAdClick({ clickToken, partnerId }: { clickToken: string; partnerId: string }) {
      save(({ clicks }) => ({ clicks: [{ clickToken, partnerId, clickedAt: now() }, ...clicks] }));
    },
    lookupBegun: () => save(() => ({ lastLookupAt: now() })),
    applyConvertedPartners(ids: readonly unknown[]) {
      save(({ convertedPartnerIds }) => ({ convertedPartnerIds: uniqueIds([...convertedPartnerIds, ...ids]) }));
    },
  };
}
