/** When a share link expires, as its catalogue row or its view names it. */
type ExpiringLink = { expires_at?: string | null; expiresAt?: string | null };

export type LocationBadge = { online: boolean; label: string; storageMode: string };

/** Tells where a recording can be seen. Without a share link that still works, it is only a file on its device. */
export function locationBadge({
  storageMode,
  shareLinks,
  isElsewhere = false,
  now = Date.now(),
}: {
  storageMode?: string | null;
  shareLinks?: ExpiringLink[] | null;
  /** The file is on another computer that shares the catalogue. */
  isElsewhere?: boolean;
  now?: number;
}): LocationBadge {
  const until = onlineUntil(shareLinks ?? [], now);
  const place = isElsewhere ? 'On another computer' : 'On this device';
  const label = until ? `Online until ${formatUntil(until)}` : place;
  return { online: until !== '', label, storageMode: storageMode || 'local' };
}

/** Returns when the last of the links expires, or an empty string if none works any more. */
export function onlineUntil(links: ExpiringLink[], now = Date.now()): string {
  const last = Math.max(...links.map(expiryOf).filter((time) => time > now));
  return last > now ? new Date(last).toISOString() : '';
}

/** Formats a day in UTC, as "9 Mar 2025". Windows show the local day instead. */
const formatUntil = (time: string) => new Date(time).toUTCString().slice(5, 16).replace(/^0/, '');

const expiryOf = (link: ExpiringLink) => Date.parse(link.expiresAt || link.expires_at || '');
