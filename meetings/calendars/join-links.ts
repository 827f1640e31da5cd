/** Finds the links to video calls in the texts of calendar events. */

import { CALL_DOMAINS, isHostOf, type JoinKind, MEET_CODE, parseUrl } from '../outside-services';
import { unwrapLinks } from './wrapped-links';

export type JoinLink = { url: string; kind: JoinKind | '' };

/** Chinese and Japanese texts continue after a link without a space. */
const IN_LINK = String.raw`[^\s<>"')\x80-\uffff]`;
const plain = (domain: string) => domain.replaceAll('.', String.raw`\.`);
/** Matches the domains and their subdomains, but not `evilzoom.us`. */
const anyBelow = (domains: readonly string[]) =>
  String.raw`(?:[\w.-]+\.)?(?:${domains.map(plain).join('|')})/${IN_LINK}+`;

/** An event can contain links to several calls. The first service in this list wins, wherever its link is. */
const LINKS = (
  [
    ['zoom', anyBelow(CALL_DOMAINS.zoom)],
    ['teams', anyBelow(CALL_DOMAINS.teams)],
    ['meet', `${plain(CALL_DOMAINS.meet[0])}/(?:${MEET_CODE}|lookup/[a-z0-9-]+)${IN_LINK}*`],
    ['webex', anyBelow(CALL_DOMAINS.webex)],
  ] as const
).map(([kind, address]) => ({ kind, pattern: new RegExp(`https?://${address}`, 'gi') }));

/**
 * Other links in invitations to the same hosts, often before the call itself: numbers to dial, calendar files, options,
 * recordings, chats, help.
 */
const OTHER_HOSTS = /^(?:blog|community|dialin|docs|explore|help|support)\./i;
const OTHER_PAGES =
  /^\/(?:u|rec|clips|download|pdf|meetingoptions)\b|^\/l\/(?:app|channel|chat|entity|file|message|task|team)\/|\/ics$|\/recording|\/globalcallin/i;

function leadsIntoCall(link: string): boolean {
  const { hostname = '', pathname = '' } = parseUrl(link) ?? {};
  return !OTHER_HOSTS.test(hostname) && !OTHER_PAGES.test(pathname);
}

/**
 * Removes the punctuation behind a link: a full stop or bracket in texts, and the semicolon between places in Outlook.
 */
const cleanUrl = (raw: string) => raw.replace(/(?<![),.;])[),.;]+$/, '').trim();

type EventTexts = Partial<
  Record<'joinUrl' | 'hangoutLink' | 'onlineMeetingUrl' | 'location' | 'description' | 'body', string>
> & { urls?: string[] };

export function extractJoinUrl(fields: EventTexts): JoinLink {
  const { joinUrl, hangoutLink, onlineMeetingUrl, location, description, body, urls = [] } = fields;
  const given = [joinUrl, hangoutLink, onlineMeetingUrl, location, description, body, ...urls];
  const texts = given.map((text) => unwrapLinks(text ?? ''));
  for (const { kind, pattern } of LINKS) {
    const url = texts
      .flatMap((text) => text.match(pattern) ?? [])
      .map(cleanUrl)
      .find(leadsIntoCall);
    if (url) return { url, kind };
  }
  return { url: '', kind: '' };
}

/** Whether a meeting with this link is a video call. One without a link takes place in a room. */
export function isVideoJoin(kind: string, url: string): boolean {
  const service = kind.toLowerCase();
  const address = url.trim();
  if (['zoom', 'teams', 'webex'].includes(service)) return true;
  const isLink = LINKS.some(
    ({ kind, pattern }) => (service !== 'meet' || kind === 'meet') && address.search(pattern) >= 0,
  );
  if (service === 'meet') return !address || isLink;
  if (isLink) return true;
  const host = parseUrl(address)?.hostname ?? '';
  return (['zoom', 'teams', 'webex'] as const).some((known) => isHostOf(host, known));
}

/** Returns the link that opens the same call in the service's desktop program; empty if there is none. */
export function appJoinUrl(raw: string): string {
  const link = URL.canParse(raw.trim()) ? new URL(raw.trim()) : null;
  if (!link || !/^https?:$/.test(link.protocol)) return '';
  const zoom = CALL_DOMAINS.zoom.find((domain) => `.${link.hostname}`.endsWith(`.${domain}`));
  if (zoom) {
    const confno = /\/j\/(\d+)/.exec(link.pathname)?.[1];
    if (!confno) return '';
    const pwd = link.searchParams.get('pwd');
    return `zoommtg://${zoom}/join?${new URLSearchParams({ action: 'join', confno, ...(pwd && { pwd }) })}`;
  }
  const isTeams = (CALL_DOMAINS.teams as readonly string[]).includes(link.hostname);
  return isTeams ? `msteams://${link.host}${link.pathname}${link.search}` : '';
}
