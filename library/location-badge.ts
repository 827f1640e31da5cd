/** A share link's expiry, as its catalogue row or its view spells it. */
type ExpiringLink = { expires_at?: string | null; expiresAt?: string | null };

export type LocationBadge = { online: boolean; label: string; storageMode: string };

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** Where a recording can be seen: only a share link that still works makes it more than a file on this device. */
export function locationBadge({
  storageMode,
  shareLinks,
  isElsewhere = false,
  now = Date.now(),
}: {
  storageMode?: string | null;
  shareLinks?: ExpiringLink[] | null;
  /** Another computer of the same catalogue has it. */
  isElsewhere?: boolean;
  now?: number;
}): LocationBadge {
  const active = activeShareLinks(shareLinks ?? [], now);
  const online = active.length > 0;
  const place = isElsewhere ? 'On another computer' : 'On this device';
  const label = online ? `Online until ${formatUntil(Math.max(...active.map(expiryOf)))}` : place;
  return { online, label, storageMode: storageMode || 'local' };
}

function activeShareLinks<Link extends ExpiringLink>(links: Link[], now = Date.now()): Link[] {
  return links.filter((link) => expiryOf(link) > now);
}

/** The day in UTC, such as `3 Feb 2025`. */
function formatUntil(timeMs: number): string {
  const date = new Date(timeMs);
  return `${date.getUTCDate()} ${MONTHS[date.getUTCMonth()]} ${date.getUTCFullYear()}`;
}

const expiryOf = (link: ExpiringLink) => Date.parse(link.expiresAt || link.expires_at || '');
