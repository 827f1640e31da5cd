import { siteUrl } from '../resources/public-config.json';

/** The address of Tavlo's web site, without a trailing slash. Used where no other site is configured. */
export const DEFAULT_SITE = siteUrl.replace(/\/+$/, '');
