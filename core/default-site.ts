/** The product's web site, for builds and settings that name no other. */
export const DEFAULT_SITE = 'https://tavlo.example';
