/** The addresses of the outside services that meetings use: calendars and video calls. */

type Environment = Record<string, string | undefined>;

/** Google spreads its services over several hosts; one address in the environment replaces them all. */
export function googleHosts({ TAVLO_GOOGLE_URL: all }: Environment) {
  return {
    signIn: all || 'https://accounts.google.com',
    tokens: all || 'https://oauth2.googleapis.com',
    api: all || 'https://www.googleapis.com',
  };
}

/** Each domain stands for its subdomains too. */
export const CALL_DOMAINS = {
  zoom: ['zoom.us', 'zoomgov.com'],
  teams: [
    'teams.microsoft.com',
    'teams.cloud.microsoft',
    'teams.live.com',
    'gov.teams.microsoft.us',
    'dod.teams.microsoft.us',
  ],
  meet: ['meet.google.com'],
  webex: ['webex.com'],
  whatsapp: ['web.whatsapp.com'],
} as const;

export type CallService = keyof typeof CALL_DOMAINS;
export type JoinKind = Exclude<CallService, 'whatsapp'>;

/** Titles of windows can contain addresses at these domains, often without `https://`. */
export const TITLE_DOMAINS = ['google.com', 'zoom.us', 'microsoft.com', 'cloud.microsoft', 'live.com'];

/** The code of a meeting in Google Meet, which has no other name: three letters, four, and three. */
export const MEET_CODE = '[a-z]{3}-[a-z]{4}-[a-z]{3}';

/** Parses an address, with or without `https://`. Null if it isn't one. */
export function parseUrl(value: string): URL | null {
  const text = value.trim();
  const address = text.includes('://') ? text : `https://${text}`;
  return text && URL.canParse(address) ? new URL(address) : null;
}

export const isHostOf = (host: string, service: CallService) =>
  CALL_DOMAINS[service].some((domain) => host.toLowerCase() === domain || host.toLowerCase().endsWith(`.${domain}`));
