import { siteUrl } from '../resources/public-config.json';

/** The product's web site, without a slash at its end, for whoever is told no other. */
export const DEFAULT_SITE = siteUrl.replace(/\/+$/, '');
