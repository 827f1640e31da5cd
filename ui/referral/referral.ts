import { REFERRAL_HOST } from '../links';

/** The referral link of one account. */
export type ReferralRecord = {
  userId: string;
  code: string;
  /** The link from the account service, or an empty text. */
  link: string;
  /** The short link that the user sees. */
  display: string;
  friendsJoined: number;
  friendsPaid: number;
};

const STORAGE_KEY = 'tavlo.referralLink';

export const REFERRAL_SEND_APPS = ['teams', 'slack', 'whatsapp'] as const;
type ReferralSendApp = (typeof REFERRAL_SEND_APPS)[number];

const SHARE_PAGES: Record<ReferralSendApp, (message: string) => string> = {
  teams: (message) => `https://teams.microsoft.com/share?href=${message}&msgText=${message}`,
  slack: (message) => `https://slack.com/share?text=${message}`,
  whatsapp: (message) => `https://wa.me/?text=${message}`,
};

export const referralShortLink = (code: string) => `${REFERRAL_HOST}/r/${code}`;
export const referralShortUrl = (code: string) => `https://${referralShortLink(code)}`;

/** Returns the page on which a service asks to whom to send the link. */
export const shareViaUrl = (app: ReferralSendApp, link: string) =>
  link.trim() ? SHARE_PAGES[app](encodeURIComponent(link)) : '';

/** Returns the last known link if it belongs to this user. Null if the storage can't be read. */
export function loadReferralCache(userId: string | undefined): ReferralRecord | null {
  try {
    const record = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? 'null') as ReferralRecord | null;
    return userId && record?.userId === userId && record.code && record.display ? record : null;
  } catch {
    return null;
  }
}

export function saveReferralCache(record: ReferralRecord) {
  if (!record.userId) return;
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(record));
  } catch {
    // The link is requested again next time.
  }
}

export function clearReferralCache() {
  try {
    localStorage.removeItem(STORAGE_KEY);
  } catch {
    // The link is only shown to its own user anyway.
  }
}
