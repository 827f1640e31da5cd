/** The links that lead into video calls, as calendar events hold them somewhere in their texts. */

import { CALL_DOMAINS, isHostOf, type JoinKind, MEET_CODE, readAddress } from '../outside-services';

export type JoinLink = { url: string; kind: JoinKind | '' };

const IN_LINK = String.raw`[^\s<>"')]`;
const plain = (domain: string) => domain.replaceAll('.', String.raw`\.`);
/** The domain or one below it; `evilzoom.us` is neither. */
const anyBelow = (domain: string) => String.raw`(?:[\w.-]+\.)?${plain(domain)}/${IN_LINK}+`;

/** An event can name several calls. The earlier service wins, wherever its link stands. */
const LINKS = (
  [
    ['zoom', anyBelow(CALL_DOMAINS.zoom[0])],
    ['teams', `${plain(CALL_DOMAINS.teams[0])}/${IN_LINK}+`],
    ['meet', `${plain(CALL_DOMAINS.meet[0])}/(?:${MEET_CODE}|lookup/[a-z0-9-]+)${IN_LINK}*`],
    ['webex', anyBelow(CALL_DOMAINS.webex[0])],
  ] as const
).map(([kind, address]) => ({ kind, pattern: new RegExp(`https?://${address}`, 'i') }));

/** Where the texts around a link put a full stop or a bracket behind it. */
const cleanUrl = (raw: string) => raw.replace(/[),.]+$/, '').trim();

type EventTexts = Partial<
  Record<'joinUrl' | 'hangoutLink' | 'onlineMeetingUrl' | 'location' | 'description' | 'body', string>
> & { urls?: string[] };

export function extractJoinUrl(fields: EventTexts): JoinLink {
  const { joinUrl, hangoutLink, onlineMeetingUrl, location, description, body, urls = [] } = fields;
  const texts = [joinUrl, hangoutLink, onlineMeetingUrl, location, description, body, ...urls];
  for (const { kind, pattern } of LINKS) {
    for (const text of texts) {
      const found = text?.match(pattern)?.[0];
      if (found) return { url: cleanUrl(found), kind };
    }
  }
  return { url: '', kind: '' };
}

/** Whether a meeting with this link is a video call; one without is held in a room. */
export function isVideoJoin(kind: string, url: string): boolean {
  const service = kind.toLowerCase();
  const address = url.trim();
  if (['zoom', 'teams', 'webex'].includes(service)) return true;
  const isLink = LINKS.some(({ kind, pattern }) => (service !== 'meet' || kind === 'meet') && pattern.test(address));
  if (service === 'meet') return !address || isLink;
  if (isLink) return true;
  const host = readAddress(address)?.hostname ?? '';
  return (['zoom', 'teams', 'webex'] as const).some((known) => isHostOf(host, known));
}

/** The same call in the service's desktop program; empty where there is no such link. */
export function appJoinUrl(raw: string): string {
  const link = URL.canParse(raw.trim()) ? new URL(raw.trim()) : null;
  if (!link || !/^https?:$/.test(link.protocol)) return '';
  if (isHostOf(link.hostname, 'zoom')) {
    const confno = /\/j\/(\d+)/.exec(link.pathname)?.[1];
    if (!confno) return '';
    const pwd = link.searchParams.get('pwd');
    return `zoommtg://${CALL_DOMAINS.zoom[0]}/join?${new URLSearchParams({ action: 'join', confno, ...(pwd && { pwd }) })}`;
  }
  const isTeams = (CALL_DOMAINS.teams as readonly string[]).includes(link.hostname);
  return isTeams ? `msteams://${link.host}${link.pathname}${link.search}` : '';
}
