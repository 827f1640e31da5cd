import { DEFAULT_SITE as BUILT_IN_SITE } from '../core/default-site';

/** Values that are set when the program is built. Each has a default. */
const build = (import.meta.env ?? {}) as Record<string, string | undefined>;
const value = (name: string, otherwise: string) => build[name]?.trim() || otherwise;

/** The address of the maker's website, without a slash at the end. */
export const DEFAULT_SITE = value('SITE_URL', BUILT_IN_SITE).replace(/\/+$/, '');

/** Returns the address of the website that the user's organisation has set, or else of the maker's. */
export const siteOrDefault = (siteUrl?: string) => siteUrl?.replace(/\/+$/, '') || DEFAULT_SITE;

/** The host of short referral links. */
export const REFERRAL_HOST = value('REFERRAL_HOST', 'tavlo.example');

export const REFERRAL_TERMS_PAGE = `${DEFAULT_SITE}/referral-terms/`;

export const supportEmail = () => value('SUPPORT_EMAIL', 'support@tavlo.example');

/** Returns the address of an image from an external directory if it uses `https:`, and an empty text otherwise. */
export function httpsUrlOrEmpty(text: string | null | undefined) {
  const address = text?.trim() ?? '';
  return URL.canParse(address) && new URL(address).protocol === 'https:' ? address : '';
}
